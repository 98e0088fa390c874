#pragma once
// The editing window: the open map, the camera over it and what the user does there.
//
// The shell makes one editor, lends it the settings, and calls `frame` and `render` once per picture. Angles are radians unless
// they say otherwise; pixels count from the window's top left.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <string>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "render/camera.h"
#include "render/renderer.h"

struct AppContext;
struct GLFWwindow;

enum class EditorMode : int { View, Edit, Project };

enum class SelKind : int { None, Node, Road, CurvePoint, Decal, Prop, Sign, Lane, Pier, Tunnel, Barrier, Area };

// One selected element. A curve point or lane carries its road's id and its own index.
struct Sel {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int index = -1;

    bool operator==(const Sel&) const = default;
};

// What lies under the pointer.
struct Hit {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int index = -1;
    glm::vec3 point{0};
    float s = 0, t = 0;  // on its road
    float dist = 1e30f;  // decides between candidates
};

struct Ray {
    glm::vec3 origin;  // on the near plane
    glm::vec3 dir;     // unit length
};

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

    // The document (editor_document.cpp).
    bool openFile(const std::string& path);
    bool load(const std::string& path);
    std::string documentName() const;
    std::string documentPath() const;
    std::string windowTitle() const;
    std::string lastError() const { return lastErrorText; }
    void touchRecent(const std::string& path, bool isProject);
    void applySettings();
    void storeSettings();

    // Marks derived geometry for rebuilding.
    void touchRoad(uint32_t id);
    void touchNode(uint32_t id);

    // The camera (editor_camera.cpp).
    void cameraInput(float dt);
    void frameSelection();
    void set2D(bool on);
    float topLevel() const;

    // From pixels to places and back (editor_rays.cpp).
    Ray rayAt(const glm::vec2& px) const;
    Ray mouseRay() const { return rayAt(mousePos); }
    bool project(const glm::vec3& p, glm::vec2& px) const;
    static bool rayPlane(const Ray& ray, float y, glm::vec3& out);
    bool rayTerrain(const Ray& ray, glm::vec3& out) const;
    float pixelsToMeters(const glm::vec3& p) const;
    Hit pickRoad(const Ray& ray, uint32_t skipRoad) const;
    Hit pickJunction(const Ray& ray) const;
    bool cursorSurface(const Ray& ray, glm::vec3& out) const;

    Renderer& renderer;
    AppContext* app = nullptr;  // lent by the shell; null in runs without one

    bool documentOpen = false;
    std::string lastErrorText;
    Network network;
    GeoCache geoCache;
    int revision = 0;  // counts geometry rebuilds

    Camera camera;
    RenderSettings viewSettings;
    std::string rootDir, mapsDir, mapPath;
    bool dirty = false;  // unsaved changes

    EditorMode mode = EditorMode::Edit;
    bool view2D = false;
    bool linework = false;
    bool semanticLook = false;
    bool showUi = true;
    float levelCeiling = 1e9f;
    float savedYaw = 0, savedPitch = 0.6f;  // of the 3-D view while the 2-D view is on

    Sel sel;
    Hit hover;
    glm::vec2 mousePos{0}, prevMousePos{0};
    glm::vec2 viewportSize{1};
    bool mouseOverUi = false, typing = false, spaceHeld = false;
    bool contextClick = false;  // a right click without a movement

    int camDrag = -1;  // the button that moves the camera: 0 left, 1 right, 2 middle
    bool camDragMoved = false;
    glm::vec2 camPressPos{0};
    float camPivotY = 0;
    bool camPivotValid = false;

    std::string toastText;
    float toastSeconds = 0;
    uint64_t lastRebuild = 0;  // junctions in the high half, roads in the low one
    double lastRebuildMs = 0;
    float frameRate = 0;

private:
    void buildDemo();
    void ui();
    void shortcuts();
    void keepMapSound();
    void placeCameraFromEnvironment();
    void startCameraDrag(bool leftOrbits);
    void wheelZoom();
    void dragCamera(bool leftOrbits);
    void panCamera();
    void cameraKeys(float dt);
};
