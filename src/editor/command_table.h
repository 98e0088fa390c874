#pragma once
// What menus, keys and the command palette can all run: one row each, with the words and the key that they show.

#include <optional>
#include <string>
#include <vector>

#include "ui/icons.h"

class Editor;

// In the order of the palette, which lists all but the last.
enum class CommandId : int {
    Save,
    SaveAs,
    OpenMap,
    NewMap,
    MainMenu,
    ImportOsm,
    ImportOpenDrive,
    ImportHeightmap,
    Undo,
    Redo,
    History,
    DeleteSelection,
    CopyRoads,
    PasteRoads,
    ReverseRoad,
    MatchNeighbour,
    View2D,
    EditMode,
    Linework,
    SemanticLook,
    FrameSelection,
    ShowUi,
    TrafficOverlay,
    Compare,
    Georeference,
    MapSize,
    Validation,
    DeepCheck,
    JunctionEditor,
    OdrInspector,
    Measure,
    Routes,
    DropCar,
    Controls,
    Tour,
    Accessibility,
    NewProject,
    OpenProject,
    ProjectView,
    AddOpenMap,
    AddMapFile,
    CloseProject,
    Deselect,
    SnapGrid,
    ToolPanel,
    InspectorPanel,
    Statistics,
    Shadows,
    Grid,
    Props,
    DarkMode,
    DarkLinework,
    BlendTerrain,
    About,
    Quit,
    Palette,
};

struct Shortcut {
    enum Shift : int { Either, Without, With };

    const char* text = "";  // "Cmd+S"
    int key = 0;            // GLFW code; 0 where the text only says what a tool or the frame does with it
    bool command = false;
    Shift shift = Either;
    bool repeats = false;
};

struct CommandInfo {
    CommandId id;
    const char* label;
    const char* category = "";         // in front of the label in the palette
    ui::Icon icon{};                   // there...
    std::optional<ui::ToolArt> art{};  // ...or a tool's picture in its place
    const char* menuLabel = nullptr;   // where menus say it otherwise
    const char* labelOn = nullptr;     // in the palette while it is on
    Shortcut shortcut{};
    std::string (*reason)(const Editor&) = nullptr;  // why it can't run now, empty when it can
    void (*run)(Editor&) = nullptr;
    void (*show)(Editor&, bool) = nullptr;  // in place of `run`, of a window: the palette opens it, menus and keys close it too
    bool (*on)(const Editor&) = nullptr;    // ticked in menus
    void (*byKey)(Editor&) = nullptr;       // where the key does it only at times, or somewhat else
    bool waits = false;                     // the key does nothing in the middle of a drag or stroke
};

const std::vector<CommandInfo>& commandTable();
const CommandInfo& commandInfo(CommandId id);

void runCommand(Editor& editor, const CommandInfo& command);  // as menus and keys do
void runByKey(Editor& editor, const CommandInfo& command);    // as its own key does
void runPressedCommands(Editor& editor);                      // those whose keys went down in this frame
