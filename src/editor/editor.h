#pragma once
// The editing window: the open map, what the user selects and draws on it, and the tools, panels and overlays around it.
//
// The shell makes one editor, lends it the settings, and calls `frame` and `render` once per picture. Every edit goes the same
// way: `pushUndo`, the change to `network`, `touchRoad` or `touchNode` for what must be rebuilt, `dirty`; the next frame
// rebuilds the geometry. After removing anything, `validateSelection`.
//
// Angles are radians unless they say otherwise; pixels count from the window's top left. Members stand with the functions that
// work on them, and the source files are named after the same topics: `tools/` reads the pointer on the map, `panels/` holds
// the windows, `overlay/` what is drawn over the map.

#include <cmath>
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "document/map_diff.h"
#include "editor/editor_types.h"
#include "editor/map_copy.h"
#include "editor/scenario_types.h"
#include "formats/export_options.h"
#include "formats/terrain/point_cloud.h"
#include "formats/terrain/raster.h"
#include "geometry/geo_cache.h"
#include "model/network.h"
#include "model/terrain_sculpt.h"
#include "project/project.h"
#include "render/camera.h"
#include "render/renderer.h"
#include "scenario/scenario_kinds.h"
#include "scenario/scenario_run.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_steps.h"
#include "scenario/signal_templates.h"
#include "services/async_dialog.h"
#include "topology/lane_router.h"
#include "topology/movements.h"
#include "topology/ramps.h"
#include "topology/traffic_issues.h"
#include "validate/diagnostic.h"

struct AppContext;
struct ExportJob;
struct GLFWwindow;
struct ImDrawList;
struct ImVec2;
struct OdrInspector;

class Editor {
public:
    explicit Editor(Renderer& renderer);
    ~Editor();
    Editor(const Editor&) = delete;
    Editor& operator=(const Editor&) = delete;

    void init(const std::string& root);
    void newScene(bool withDemo);
    void frame(GLFWwindow* window, float dt);
    void render(int width, int height);
    double idleInterval() const;  // s that the shell may wait for input

    Renderer& renderer;
    AppContext* app = nullptr;  // lent by the shell; null in runs without one

    // The map.
    Network network;
    GeoCache geoCache;
    int revision = 0;  // counts geometry rebuilds

    // Mark derived geometry for rebuilding.
    void touchRoad(uint32_t id);
    void touchNode(uint32_t id);

    // The document (document.cpp, autosave.cpp, dialogs.cpp).
    enum Request : int { kNoRequest, kShowHome, kShowAbout, kQuit, kOpenPath, kNewMap, kNewProject };

    bool documentOpen = false;
    bool dirty = false;            // unsaved changes
    int mainRequest = kNoRequest;  // read by the shell after every frame
    std::string mainRequestPath;
    std::string lastErrorText;
    std::string rootDir, mapsDir, exportsDir;
    std::string mapPath;  // empty while the map is untitled

    std::string documentName() const;
    std::string documentPath() const;
    std::string windowTitle() const;
    std::string lastError() const { return lastErrorText; }
    void touchRecent(const std::string& path, bool isProject);
    bool openFile(const std::string& path);
    bool load(const std::string& path);
    void save(const std::string& path);
    bool saveCurrent();
    void closeDocument();
    bool createMap(const std::string& path, MapTemplate kind, uint32_t seed, const glm::vec2& size);
    void newMap(MapTemplate kind, uint32_t seed, const glm::vec2& size);
    void applySettings();
    void storeSettings();

    std::future<void> autosaveJob;
    double autosaveTime = 0;  // s of GLFW's clock
    bool recovering = false;
    void autosaveTick();
    void clearAutosave();
    bool recover(const std::string& recoveryPath, const std::string& documentPath);

    enum DialogKind : int {
        kOpenMapDialog = 1,
        kOpenProjectDialog,
        kSaveAsDialog,
        kExportPathDialog,
        kImportOsmDialog,
        kImportOpenDriveDialog,
        kImportHeightmapDialog,
        kCompareDialog,
        kImportPresetsDialog,
        kSharePresetsDialog,
        kUnderlayDialog,
    };
    AsyncDialog dialog;
    bool openMapPopupRequest = false, saveMapPopupRequest = false;
    char pathInput[512] = "";
    void openMapDialog();
    void openProjectDialog();
    void saveAsDialog();
    void importDialog(int kind);
    void pollDialogs();
    void uiFilePopups();  // the program's own, where the desktop has no dialogs

    bool heightmapPopupRequest = false;
    std::string heightmapPath;
    float heightmapBlack = 0, heightmapWhite = 100;  // m
    bool heightmapUseSidecar = true, heightmapPlaceRoads = true;
    void uiHeightmapPopup();

    // The view (camera_input.cpp).
    Camera camera;
    RenderSettings viewSettings;
    EditorMode mode = EditorMode::Edit, prevMode = EditorMode::Edit;
    bool view2D = false;
    bool linework = false;
    bool semanticLook = false;
    float levelCeiling = 1e9f;
    float savedYaw = 0, savedPitch = 0.6f;  // of the 3-D view while the 2-D view is on

    void cameraInput(float dt);
    void frameSelection();
    void set2D(bool on);
    float topLevel() const;

    int camDrag = -1;  // the button that moves the camera: 0 left, 1 right, 2 middle
    bool camDragMoved = false;
    glm::vec2 camPressPos{0};
    float camPivotY = 0;
    bool camPivotValid = false;

    // The pointer.
    Hit hover;
    uint32_t hoverRoad = 0;  // road under the pointer in the frame before
    glm::vec2 mousePos{0}, prevMousePos{0};
    glm::vec2 viewportSize{1};
    bool mouseOverUi = false, typing = false, spaceHeld = false;
    bool contextClick = false;  // a right click without a movement
    bool cursorOffTerrain = false;

    // From pixels to places and back, and what lies there (picking.cpp).
    Ray rayAt(const glm::vec2& px) const;
    Ray mouseRay() const { return rayAt(mousePos); }
    bool project(const glm::vec3& p, glm::vec2& px) const;
    static bool rayPlane(const Ray& ray, float y, glm::vec3& out);
    bool rayTerrain(const Ray& ray, glm::vec3& out) const;
    float pixelsToMeters(const glm::vec3& p) const;
    glm::vec3 snapXZ(glm::vec3 p) const;
    bool decalFrame(const Decal& decal, glm::vec3& pos, glm::vec3& forward, glm::vec3& side, float& width) const;
    bool signFrame(const Sign& sign, glm::vec3& pos, glm::vec3& facing) const;
    Hit pickHandle(const glm::vec2& px, uint32_t skipNode) const;
    Hit pickRoad(const Ray& ray, uint32_t skipRoad) const;
    Hit pickJunction(const Ray& ray) const;
    Hit pickDecal(const Ray& ray) const;
    Hit pickSign(const Ray& ray) const;
    Hit pickProp(const Ray& ray) const;
    Hit pickAny(const glm::vec2& px) const;
    bool cursorSurface(const Ray& ray, glm::vec3& out) const;
    glm::vec3 surfacePoint(const Ray& ray, uint32_t skipRoad) const;

    // Undo (undo.cpp).
    struct HistoryInfo {
        double time = 0;  // s since 1970
        std::string label;
        int labelKey = -1;  // the revision that the label of the newest step describes; -1 fixed, -2 to be made anew
    };
    std::deque<Network> undoStack, redoStack;  // states before each step; the next to redo at the back
    std::deque<HistoryInfo> undoHistory, redoHistory;
    MapCopier copier;

    void pushUndo();
    void dropUndo();  // takes back a push whose edit was refused
    void undo();
    void redo();
    void noteUndoPushed();
    std::string historyLabel(size_t step);
    void goToHistory(int steps);

    // Selection and dragging (selection.cpp, drag.cpp, edit_points.cpp, delete.cpp, tools/select_tool.cpp).
    struct Drag {
        enum Mode : int { Move, Raise, Bend, MoveRoad, RaiseRoad, MovePoints, RaisePoints };

        bool active = false, moved = false;
        Sel target;
        int mode = Move;
        std::vector<Sel> points;
        glm::vec2 pressPos{0};
        glm::vec3 grab{0};
        float grabHeight = 0;
        float grabS = 0;
        std::vector<glm::vec3> startPos;
        uint32_t snapNode = 0;  // merges with the dragged node on release
    };
    enum class BulkOp : int { Raise, SetHeight, Level, OnTerrain, EvenGrade, Smooth, Move, Rotate, Spread, Straighten };

    Tool tool = Tool::Select;
    Sel sel;
    std::vector<Sel> selectedPoints;      // nodes and curve points, in the order they were added
    std::vector<uint32_t> pointRoads;     // roads that count as selected with them
    std::vector<uint32_t> roadSelection;  // for editing several roads at once
    Drag drag;
    Sel pointAnchor;  // where a range selection starts
    bool boxSelecting = false, boxAdditive = false;
    glm::vec2 boxStart{0};
    int gizmoHover = 0;                     // 1 the move handle, 2 the height handle
    float bulkStep = 0.5f, bulkHeight = 0;  // m
    float bulkAngle = 15;                   // degrees
    float bulkScale = 1.1f;
    glm::vec3 bulkMove{0};

    bool pointSelected(const Sel& point) const;
    void togglePoint(const Sel& point);
    glm::vec3 pointPos(const Sel& point) const;
    bool pointValid(const Sel& point) const;
    void setPointPos(const Sel& point, const glm::vec3& pos);
    std::vector<Sel> pointPath(const Sel& a, const Sel& b, std::vector<uint32_t>* roads) const;
    std::vector<uint32_t> selectedRoads() const;
    bool pointLine(const Sel& point, glm::vec3& a, glm::vec3& b) const;
    bool pointGizmo(glm::vec2& point, glm::vec2& handle) const;
    void clearSelection();
    void validateSelection();
    void updateDrag();
    void bulkOp(BulkOp op, float amount, const glm::vec3& point = glm::vec3(0));
    void deleteHit(const Hit& hit);
    void deleteSelection();
    void deletePoints(std::vector<Sel> points);
    void reverseRoad(uint32_t road);
    void detachNode(uint32_t node);
    bool dissolveNode(uint32_t node);
    void setApproachFlags(uint32_t node, int kind, bool on);
    void selectToolInput();
    void deleteToolInput();

    Hit contextHit;
    bool contextPending = false;
    void contextMenus();

    // Drawing roads (tools/road_tool.cpp, tools/guides.cpp).
    int roadsMode = 0;  // 0 roads, 1 decals, 2 signs
    bool drawing = false;
    uint32_t drawFrom = 0, drawNode = 0, drawRoad = 0;  // the segment in progress
    std::vector<glm::vec3> drawBends;
    bool drawCurve = false;     // a bend point comes before the end
    float drawHeight = 0;       // m
    bool drawOnTerrain = true;  // `drawHeight` counts from the ground
    Hit drawHit;
    glm::vec3 drawCursor{0};
    Road drawTemplate;
    Profile& drawProfile = drawTemplate.profile;
    bool snapGrid = false, snapAngle = true;
    float gridSize = 1;  // m

    void drawToolInput();
    void endDraw();

    bool guideActive = false;
    glm::vec3 guideOrigin{0}, guideDir{0};
    int guideKind = 0;  // 1 tangent, 2 parallel
    bool drawGuides(const glm::vec3& start, glm::vec3& cursor);

    // What a tool shows of its effect in this frame.
    MeshData toolPreview;
    bool toolPreviewShown = false;

    // Signs, decals and props (tools/placing_tools.cpp).
    int signKind = 0;
    float signValue = 50;
    bool signFlip = false;
    DecalKind decalKind = DecalKind::ArrowStraight;
    float decalRotation = 0;  // degrees
    float decalSize = 5;      // m

    void signToolInput();
    void decalToolInput();
    void propToolInput();

    // Terrain (tools/terrain_tool.cpp).
    int terrainTarget = 0;  // 0 a spot, 1 an area, 2 a road
    SculptMode sculptMode = SculptMode::Raise;
    float brushRadius = 14;   // m
    float brushRate = 3;      // m/s
    float terrainStep = 1;    // m
    float edgeFalloff = 10;   // m
    float flattenHeight = 0;  // m
    bool terrainLasso = false;
    std::vector<glm::vec2> terrainArea, terrainStroke;  // (x, z)
    bool terrainDragging = false;
    glm::vec2 terrainPressPos{0};
    glm::vec3 terrainPressPoint{0};
    bool brushActive = false;
    float strokeHeight = 0;
    glm::vec3 groundCursor{0};
    bool groundCursorValid = false;

    void terrainToolInput(float dt);
    void terrainOnRoad(uint32_t road, RoadTerrainOp op);
    void terrainOnArea(SculptMode mode, bool invert);
    void applyTerrain(const TerrainRegion& changed);

    // Water (tools/water_tool.cpp).
    int waterMode = 0;  // 0 fill a basin, 1 brush, 2 area, 3 river
    bool waterRelative = true;
    float waterLevel = 0, waterAboveGround = 1, waterBrushRadius = 10, bedDepth = 1.5f, bankWidth = 6;  // m
    float riverWidth = 8, riverDepth = 2;                                                               // m
    bool waterLasso = false;
    glm::vec3 waterCursor{0};
    bool waterCursorValid = false;
    bool waterBrushActive = false;
    float waterBrushLevel = 0;
    bool waterDragging = false;
    glm::vec2 waterPressPos{0};
    glm::vec3 waterPressPoint{0};
    std::vector<glm::vec2> waterStroke, riverPoints;  // (x, z)

    bool fillArmed = false;  // a click chose a basin; the pointer's height sets the level
    glm::vec3 fillSeed{0};
    glm::vec2 fillPressPos{0};
    float fillStartLevel = 0, fillLevel = 0;
    float basinRim = NAN, fillSnapped = NAN;  // none when not a number
    std::vector<float> fillSnapLevels;
    float fillPreviewLevel = NAN;
    double fillPreviewTime = 0;
    int fillCellCount = 0;
    bool fillReachesEdge = false;
    GpuMesh fillPreview;

    void waterToolInput();
    void updateFillPreview();
    void finishRiver();
    void cancelFill();

    // Foliage (tools/foliage_tool.cpp).
    std::vector<int> foliageSet;  // models of the catalogue
    float foliageRadius = 15;     // m
    float foliageDensity = 4;     // models per 100 m2
    float foliageSpacing = 3;     // m
    float foliageScaleMin = 0.8f, foliageScaleMax = 1.25f;
    bool avoidRoads = true, avoidWater = true, eraseAllProps = false;
    glm::vec3 foliageCursor{0};
    bool foliageCursorValid = false;
    bool foliagePainting = false;
    float foliageCarry = 0;
    uint32_t foliageSeed = 12345;
    std::unordered_map<int64_t, std::vector<glm::vec2>> foliageGrid;
    float foliageCell = 3;                                 // m
    std::vector<uint32_t> foliageRoads, foliageJunctions;  // near the brush

    void foliageToolInput(float dt);
    void setFoliagePreset(int preset);
    bool foliageBlocked(float x, float z, float ground) const;  // for places under the brush

    // Lanes (tools/lanes_tool.cpp, tools/lane_changes.cpp, tools/lane_lines.cpp).
    struct AreaDraft {
        uint32_t road = 0;
        std::vector<glm::vec2> pts;  // (s, t)
        glm::vec2 hover{0};
        bool hoverValid = false;
    };
    struct PlanPreview {
        bool valid = false;
        uint32_t road = 0;
        int lane = -1;
        float s = 0;
        Profile profile;              // after the change
        std::vector<glm::vec3> path;  // of a ramp
        std::string message, note;
        int revision = -1;  // of the map that a ramp was tried on
    };

    LanesMode lanesMode = LanesMode::Pick;
    Hit laneHover;
    int laneChangeKind = 0;  // 0 ends, 1 begins, 2 added, 3 turn pocket
    float taperLength = 0;   // m, 0 = standard
    TaperShape taperShape = TaperShape::Smooth;
    std::vector<Sel> selectedLanes;  // none, or two and more
    WidthEdit widthEdit;
    Marking paintMarking = Marking::SolidWhite;
    bool paintRoadOwn = false;
    PaintStroke paintStroke, paintHover;
    Area::Kind areaKind{};
    AreaDraft areaDraft;
    float snapStep = 5;  // m of station, 0 = none
    PlanPreview planPreview;
    bool takeRoomFromEdge = true;
    RampSpec rampSpec;
    bool rampSpecChanged = true;
    uint32_t joinRoad = 0;  // whose free end is being joined
    bool joinEndB = true;

    Hit pickLane(const Ray& ray) const;
    Hit pickArea(const Ray& ray) const;
    int trafficLaneNear(uint32_t road, int lane, float s) const;
    int edgeSide(uint32_t road, int lane, float s, float t) const;
    bool laneSelected(uint32_t road, int lane) const;
    void selectLane(uint32_t road, int lane);
    void lanesToolInput();
    bool planLaneChange(uint32_t road, int lane, float s, Profile& profile, std::string& message, std::string* note) const;
    void finishArea();

    void uiLanesPanel();
    void uiLaneInspector(uint32_t road, int lane);
    void uiLanesInspector();
    void uiAreaInspector(Area& area);
    void uiJoinSection(uint32_t node);
    void uiSplitInspector(Node& node);
    void uiRoadLine(uint32_t road);

    DiagFix joinPreviewFix;
    int joinPreviewFrame = 0;
    bool joinPreviewBuilt = false;
    int joinPreviewKey = -1;  // the revision that the lines were made for
    std::vector<std::vector<glm::vec3>> joinPreviewLines;

    // Piers, barriers and tunnels (tools/structure_tools.cpp).
    float pierSpacing = 24;  // m
    bool pierAtClick = false, pierFill = false;
    float newTunnelDiameter = 0;  // m, 0 = automatic
    BarrierKind barrierKind = BarrierKind::GuardRail;
    int barrierWhere = 0;  // 0 nearest edge, 1 both edges, 2 left, 3 right, 4 median, 5 nearest kerb
    bool barrierWholeRoad = true;
    float barrierInset = 0;     // m
    bool infraPending = false;  // the first of two clicks is done
    uint32_t infraPendingRoad = 0;
    float infraPendingS = 0, infraPendingT = 0;
    bool endDragging = false;
    EndHandleRef endDrag, endHover;

    void infraToolInput();
    bool endHandlesInput();
    Hit pickPier(const Ray& ray) const;
    Hit pickTunnel(const Ray& ray) const;
    Hit pickBarrier(const Ray& ray) const;
    bool pierFrame(const Pier& pier, glm::vec3& top, glm::vec3& foot, glm::vec3& dir, glm::vec3& side, float& halfWidth) const;
    bool endHandle(SelKind kind, uint32_t id, int end, glm::vec3& out) const;
    std::vector<Barrier> planBarriers(uint32_t road, float a, float b, float t) const;
    std::vector<Curve> openParts(uint32_t road) const;
    void uiInfraPanel();
    void uiPierInspector(Pier& pier);
    void uiTunnelInspector(Tunnel& tunnel);
    void uiBarrierInspector(Barrier& barrier);

    // Junctions and traffic (panels/junction_editor.cpp, panels/traffic_inspector.cpp).
    std::vector<uint32_t> trafficJunctions, trafficRoads;  // picked with the Traffic tool
    TrafficHover trafficHover;
    bool routesMode = false;  // the Traffic tool edits routes

    uint32_t junctionEditorNode = 0;  // 0 = closed
    uint32_t junctionEditorPickRoad = 0;
    int junctionEditorPickLane = -1;
    int junctionEditorSelected = -1, junctionEditorHover = -1;  // movements
    int junctionEditorHoverConflict = -1;
    float junctionEditorZoom = 1;

    bool openJunctionEditor(uint32_t node);
    void uiJunctionEditor();
    void uiTrafficInspector();

    // What traffic may not or cannot do (traffic_issues.cpp, tools/directions.cpp, tools/routes.cpp).
    struct DirectionHover {
        enum Element : int { Nothing, LaneArrow, Movement };

        int element = Nothing;
        uint32_t node = 0, road = 0, toRoad = 0;
        int lane = -1;
        uint8_t turn = 0;
        bool allowed = true;   // the node allows the pair of roads
        bool arrives = false;  // the lane leads into the node
        bool makes = true;     // a lane drives the movement
    };
    DirectionHover directionHover;
    bool trafficOverlay = false;  // on every road in view
    std::vector<TrafficIssue> issueCache;
    std::vector<Diagnostic> issueFindings;  // one per issue
    bool issuesDirty = true;

    // Routes over the map (routes.cpp). The router and the plans are made anew when the map has changed.
    std::unique_ptr<LaneRouter> router;
    int routerRevision = -1;
    std::vector<RoutePlan> routePlans;  // one per route
    std::string routePlansKey;
    int selectedRoute = -1, selectedWaypoint = -1;
    bool routeHover = false;
    ScenarioPoint routeHoverPoint;
    int routeHoverWaypoint = -1;

    const LaneRouter& laneRouter();
    const RoutePlan& routePlan(int route);
    std::vector<glm::vec3> routeLine(const RoutePlan& plan, int fromLeg, float maxLength, float fromS);

    const std::vector<TrafficIssue>& issues();
    void uiTrafficConflicts();
    bool directionInput();
    bool routesInput(const Ray& ray, bool clicked);
    void uiRoutesPanel();

    // A junction's signal program and its preview, in the junction editor (panels/signal_program.cpp, panels/signal_plan.cpp).
    SignalTemplate signalTemplate{};
    int selectedStage = -1;
    bool signalPlaying = false;
    float signalSpeed = 1;
    SignalController signalPreview;
    bool signalPreviewReady = false;   // it runs the program as it is now
    std::vector<float> detectorFlash;  // s that a simulated vehicle still stands on each detector

    bool uiSignalProgram(uint32_t node, const std::vector<RoadEnd>& ends);
    void drawSignalPlan(ImDrawList* list, uint32_t node, const std::vector<RoadEnd>& ends,
                        const std::function<ImVec2(const glm::vec3&)>& toCanvas, bool interactive);

    // Scenarios (scenario_preview.cpp, tools/scenario_tool.cpp, overlay/scenario_overlay.cpp, panels/scenario_*.cpp).
    using ScHandle = ::ScHandle;
    int selectedScenario = -1, selectedEvent = -1;
    ScenarioKind templateKind = ScenarioKind::CutIn;
    bool placingTemplate = false;  // the next click on a lane starts the ego there
    char importPath[512] = "";     // of an OpenSCENARIO file
    std::vector<std::string> importNotes;
    char scenarioExportPath[512] = "";
    bool showScenarioWeather = true;  // the view takes the scenario's light and fog
    void uiScenarioPanel();

    // The run that the map, the timeline and the panel show, made anew when the scenario or the map changed.
    std::shared_ptr<const ScenarioRun> previewRun;
    std::string previewRunKey;
    int previewRunRevision = -1;
    std::vector<SightBlocker> sightBlockers;  // the map's props
    int sightBlockersRevision = -1;
    size_t sightBlockersPropCount = SIZE_MAX;
    const ScenarioRun* scenarioRun();                                      // null without a selected scenario
    std::unordered_map<uint32_t, std::vector<SignalStep>> previewSignals;  // of the run, as they were asked for
    const std::vector<SignalStep>& previewSignalSteps(uint32_t node);
    struct ActorRoute {
        std::string key;  // what the plan was made for
        RoutePlan plan;
    };
    std::vector<ActorRoute> actorRoutes;  // of the selected scenario's actors
    void updateSightBlockers();

    float timelineTime = 0;  // s
    bool timelinePlaying = false;
    float timelineSpeed = 1;
    void uiScenarioTimeline();

    std::vector<ScHandle> scenarioHandles;  // of this frame
    int hoveredHandle = -1;
    bool draggingHandle = false, handleMoved = false;
    ScHandle dragHandle;
    bool pickingPoint = false;  // the next click on a lane sets the point of `pickTarget`
    ScHandle pickTarget;
    int pathEvent = -1;  // whose path the clicks on the map draw
    void scenarioToolInput(float dt);
    static ScenarioPoint* handlePoint(Scenario& scenario, const ScHandle& handle);  // null when it names none
    void overlayScenario(ImDrawList* list);

    // The button after a number that makes it a parameter, and the picker of a place. `field` is as `scenarioField` has it.
    bool uiParamField(Scenario& scenario, const std::string& field, const char* id);
    bool scenarioPointPicker(const char* label, const ScHandle& handle, const ScenarioPoint& point);
    void uiScenarioEvent(Scenario& scenario, int event, bool& changed);
    void uiScenarioCondition(Scenario& scenario, int event, int condition, bool& changed);

    int variantSamples = 10, variantSeed = 1;
    std::vector<VariantResult> variantResults;
    std::vector<std::string> variantColumns;  // the parameters' names when they were run
    int selectedVariant = -1;

    int criticalScenario = -1;  // that the following results are of
    int criticalParam = 0;
    bool boundaryValid = false;
    int boundaryParam = 0;
    float boundaryLo = 0, boundaryHi = 1;
    BoundaryResult boundaryResult;
    int mapParamA = 0, mapParamB = 1, mapSize = 12;
    OutcomeMap outcomeMap;
    void uiCriticalCase(Scenario& scenario, bool& changed);

    // Measuring (tools/measure_tool.cpp).
    bool measuring = false;
    int measureMode = 0;  // 0 ruler, 1 sight distance
    std::vector<glm::vec3> measurePoints;
    glm::vec3 measureCursor{0};
    Hit measureHover;
    bool sightValid = false;
    uint32_t sightRoad = 0;
    float sightS = 0, sightLateral = 0;
    float sightSpeed = 0;                           // km/h
    float sightDistance = 0, stoppingDistance = 0;  // m
    int sightDir = 1;
    int measureStartFrame = 0;

    void startMeasure();
    void measureInput();
    void uiMeasure();

    // Where the map lies on Earth (panels/georeference.cpp).
    bool showGeoWindow = false;
    double convertLat = 0, convertLon = 0, convertEasting = 0, convertNorthing = 0;
    std::string cursorCoordinates();
    void uiGeoWindow();

    // Images, elevation models and point clouds under the roads (underlays.cpp, panels/underlays.cpp).
    struct UnderlayData {        // what was read of one layer's file
        std::string sourcePath;  // the layer's
        std::string status;      // why it could not be read, or how its points were placed
        bool failed = false;
        Raster raster;  // with no more colours than the graphics card gets
        PointCloud cloud;
        std::vector<double> shown;  // all that its mesh or points were made from
        double shadedFor = 0;       // m per pixel, of a relief
    };
    std::vector<UnderlayData> underlayData;  // one per layer of the map, in their order
    std::vector<UnderlayGpu> underlayGpu;    // likewise
    bool underlaysDirty = false;             // the list has changed
    bool underlayAdded = false;              // the list shall scroll to its end
    int underlayRevision = -1;               // of the ground that the pictures lie on
    std::string underlayPath(const UnderlayRef& layer) const;
    void addUnderlay(const std::string& file);
    void syncUnderlays();
    void buildUnderlays();
    void uiUnderlays();

    // Versions of the map (panels/history.cpp, panels/compare.cpp).
    struct Snapshot {
        std::string name;
        std::string path;  // empty for one held in memory...
        std::string json;  // ...as this text
        double time = 0;   // s since 1970
    };
    bool historyOpen = false;
    std::vector<Snapshot> snapshots;    // newest first
    std::string snapshotsFor = "\x01";  // the path that they were read for; at first none
    char snapshotName[96] = "";
    std::string snapshotDir() const;
    void loadSnapshots();
    bool takeSnapshot(const std::string& name);
    bool readSnapshot(const Snapshot& snapshot, Network& out);
    void uiHistory();

    bool compareOpen = false, compareShowOnMap = true;
    std::unique_ptr<Network> compareBase;
    std::string compareLabel;
    MapDiff compareDiff;
    int compareKey = -1;  // the revision that `compareDiff` describes
    int compareHover = -1;
    void setCompareBase(Network base, const std::string& label);
    void uiCompare();

    // The map as it exports to OpenDRIVE (panels/odr_inspector.cpp, overlay/odr_overlay.cpp).
    bool odrInspectorOpen = false;
    std::shared_ptr<OdrInspector> odrInspector;  // null until it is first opened
    void uiOdrInspector();
    void overlayOdr(ImDrawList* list);

    // Projects of several maps (projects.cpp, neighbours.cpp, panels/project_view.cpp, panels/project_panel.cpp).
    struct Ghost {  // a road's end on the edge of a neighbouring map
        glm::vec3 pos{0};
        glm::vec2 dir{0};
        std::string worldFile, worldName;
        BindingPoint point;  // in the neighbour's coordinates
    };
    std::unique_ptr<Project> currentProject;
    int currentWorld = -1;          // the open map's place in the project
    std::vector<Minimap> minimaps;  // one per map, in the same order

    bool openProject(const std::string& folder);
    void closeProject();
    bool createProject(const std::string& folder, const std::string& name);
    void openProjectWorld(int i);
    void addCurrentWorldToProject();

    // The maps around the open one.
    std::vector<NeighborWorld> neighbours;
    std::vector<GpuMesh> contextMeshes;  // their ground
    std::vector<std::pair<std::string, std::vector<glm::vec3>>> contextRoads;
    std::vector<Ghost> ghosts;
    int hoveredGhost = -1;
    std::vector<BindingPoint> roadEnds;  // of the open map, on its edge...
    int roadEndsRevision = -1;           // ...in this state of it
    void buildContext();
    void releaseContext();
    int ghostAt(const glm::vec2& px, float radius) const;
    void bindNode(uint32_t node, int ghost);

    ProjectCanvas canvas;
    NewWorld proposal;
    int selectedWorld = -1;
    float blendDistance = 40;  // m
    bool blendOnMove = true;
    void uiProjectView();
    bool showOpenProject = false, showAddWorld = false;
    char openProjectPath[512] = "", addWorldPath[512] = "";
    void uiProjectPanel();
    void uiProjectPopups();

    // Copying roads and presets (clipboard.cpp, panels/bulk_roads.cpp, panels/preset_files.cpp).
    std::vector<uint32_t> pickedRoads() const;
    void copyRoads();
    bool clipboardHasRoads() const;
    void pasteRoads();
    void uiBulkRoads();
    void applyProfileTo(const Profile& profile, const std::vector<uint32_t>& roads, bool keepShape);
    void matchNeighbour(uint32_t road);
    void presetFileButtons();
    void exportPresets(const std::string& path);
    void importPresets(const std::string& path);

    // Checks and their fixes (panels/validation.cpp, fixes.cpp).
    bool showValidation = false, liveValidation = true;
    std::vector<Diagnostic> findings;
    int errorCount = 0, warningCount = 0, noteCount = 0;
    bool deepValidation = false;
    double validationMs = 0;
    double validationTime = 0;  // s of ImGui's clock
    int validatedRevision = -1;
    bool revalidate = true;
    int hoveredFinding = -1;
    void runValidation(bool deep);
    void uiValidation();
    void goTo(const Diagnostic& finding);
    bool fixButton(const DiagFix& fix, const char* id, bool compact);
    void applyFix(const DiagFix& fix);
    bool toolButton(const char* label, Tool to, const char* id);

    // Notes on the map, and hints at the tool that fits (overlay/callouts.cpp, overlay/affordance.cpp).
    struct MapCallout {
        std::string key;  // the same in every frame
        glm::vec2 anchor{0};
        int severity = 0;
        std::string text;
        std::vector<DiagFix> fixes;
        bool badge = false;  // of a junction
        bool expanded = false;
        uint32_t node = 0;
        glm::vec2 dir{0};  // from the anchor to the box
    };
    std::vector<MapCallout> callouts;                               // of this frame
    std::vector<std::pair<std::string, glm::vec2>> calloutMarkers;  // of findings
    std::string expandedCallout, hoveredCallout;
    double hoveredCalloutTime = 0;
    std::map<std::string, glm::vec2> calloutPlaces;
    Hit affordance;                      // what the active tool does not edit...
    Tool affordanceTool = Tool::Select;  // ...but this one does
    double affordanceTime = 0;
    uint32_t junctionHover = 0;
    double junctionHoverTime = 0;

    static bool toolActsOn(Tool tool, SelKind kind);
    static Tool toolFor(SelKind kind);
    void affordanceInput();
    uint32_t junctionBadgeNode() const;
    void addCallout(MapCallout callout);
    void uiMapCallouts();
    bool markerClickInput();

    // Drawn over the map (overlay/).
    void overlay();
    void overlayGuides(ImDrawList* list);
    void overlayLanes(ImDrawList* list);
    void drawLaneArrows(ImDrawList* list, uint32_t road, int lane, float s0, float s1, uint32_t colour, float thickness) const;
    void overlayJoinPreview(ImDrawList* list);
    void overlayCompare(ImDrawList* list);
    void overlayMeasure(ImDrawList* list);
    void overlayCompass(ImDrawList* list);
    void overlayAffordance(ImDrawList* list);
    void overlayValidation(ImDrawList* list);
    void overlaySemantics(ImDrawList* list);
    void overlayBoundary(ImDrawList* list);
    void overlayObservability(ImDrawList* list);
    void overlayDirections(ImDrawList* list);
    void overlaySpeedLimits(ImDrawList* list);
    void overlayRoutes(ImDrawList* list);

    // The screen's fixed areas (panels/).
    struct SidePanels {
        bool leftShown = false, rightShown = false;  // the tool panel and the inspector, in this frame
        float timeline = 0;                          // px that the scenario's timeline covers over the status bar

        bool preferInspector = false;  // where only one has room, decided when the rest changed
        Tool tool = Tool::Select;
        Sel sel;
        size_t count = 0;  // of everything else that is selected
    };
    SidePanels sidePanels;
    bool showUi = true, showToolPanel = true, showInspector = true, showHelp = false, showStats = false;
    void ui();
    void uiMenu();
    void uiToolbar();
    void uiToolRail();
    void uiToolPanel();
    void uiStatus();
    void helpWindow();
    void uiSignPalette();
    void uiTerrainPanel();
    void uiWaterPanel();
    void uiFoliagePanel();

    void uiInspector();
    void uiBulkInspector();
    void uiSignInspector(Sign& sign);
    void uiIntersectionInspector(Node& node);
    int profileLane = 0;  // selected in every cross-section editor
    bool uiProfileEditor(Profile& profile, const char* id, bool road);

    char assetFilter[128] = "";
    std::unordered_map<int, uint32_t> previewTextures;  // by model; 0 when its picture can't be read
    int thumbnailBudget = 0;                            // models that may still be drawn in this frame
    void uiAssetBrowser(bool pick);
    bool assetThumb(int model, float size, bool selected);

    uint32_t semanticsRoad = 0;  // 0 = closed
    std::pair<uint32_t, int> hoveredMarking{0, -1};
    void uiRoadSemantics(uint32_t road);
    void uiSemanticsWindow();

    bool drivingSidePending = false;
    void setCountry(const std::string& key);
    void uiCountryPopup();

    bool mapSizePopupRequest = false, exportPopupRequest = false;
    int exportFormat = 0;
    char exportPath[512] = "";
    ExportOptions exportOptions;
    int exportOdrMinor = -1, exportOscMinor = -1;  // -1 = as the target simulator wants
    int exportScenarioIndex = 0;
    std::unique_ptr<ExportJob> exportJob;
    static const char* exportFormatName(int format);
    void uiExportPopup();
    void pollExportJob();
    void uiMapSizePopup();

    // Commands by name (commands.cpp, panels/command_palette.cpp).
    struct Command;
    bool paletteOpen = false, paletteFocus = false;
    char paletteQuery[128] = "";
    int paletteHighlight = 0;
    std::vector<std::string> recentCommands;  // newest first
    std::function<void()> chosenCommand;      // runs in the next frame
    std::vector<Command> commands();
    void openPalette();
    void uiCommandPalette();

    // Help for newcomers and for other hands and eyes (panels/accessibility.cpp, panels/tour.cpp).
    bool showAccessibility = false;
    bool tourActive = false;
    int tourStep = 0, tourRoads = 0;
    float validateButtonSpan[2] = {}, paletteButtonSpan[2] = {};  // left and right, px
    float roadsButtonSpan[2] = {};                                // top and bottom
    void uiAccessibility();
    void startTour();
    void uiTour();
    void keyboardNudge();

    // Messages and statistics.
    std::string toastText;
    float toastSeconds = 0;
    void toast(std::string text, float seconds);
    uint64_t lastRebuild = 0;  // junctions in the high half, roads in the low one
    double lastRebuildMs = 0;
    float frameRate = 0;

private:
    void buildDemo();
    void countUse() const;
    void shortcuts();
    void commandKeys();
    void plainKeys();
    void selectToolByKey();
    void pointerInput(float dt);
    void activeToolInput(float dt);
    void viewClick();
    void refreshGeometry();
    void keepMapSound();
    void placeCameraFromEnvironment();
    void startCameraDrag(bool leftOrbits);
    void wheelZoom();
    void dragCamera(bool leftOrbits);
    void panCamera();
    void cameraKeys(float dt);
};
