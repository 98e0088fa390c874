#pragma once
// The steps that menus, buttons and commands share; and what the command palette lists.

#include <functional>
#include <optional>
#include <string>

#include "editor/editor.h"
#include "editor/tool_table.h"
#include "ui/icons.h"
#include "validate/diagnostic.h"

// One row of the palette.
struct Command {
    std::string category;  // shown in front of the label
    std::string label;
    std::string reason = {};    // why it can't run now; empty when it can
    const char* shortcut = "";  // for display only
    ui::Icon icon{};
    std::optional<ui::ToolArt> art = {};  // a tool's picture in place of the icon
    std::function<void()> action;
};

void openScenario(Editor& editor, int scenario);
void toggleEditing(Editor& editor);      // between editing and only looking
void toggleProjectView(Editor& editor);  // with an open project
void saveMap(Editor& editor);            // asks for a place the first time
void showValidationPanel(Editor& editor, bool shown);
uint32_t chosenJunction(const Editor& editor);                                  // 0 unless a single intersection is selected
void openExport(Editor& editor, int format);                                    // the dialog, for one of `exportFormats`
void askShell(Editor& editor, Editor::Request request, std::string path = {});  // the shell acts on it after the frame

// The rows of the command table, and what depends on the open map: its findings, scenarios and routes.
std::vector<Command> commands(Editor& editor);
