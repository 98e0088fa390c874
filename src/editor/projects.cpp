// Opening and closing projects, and the way of a map into and out of one.

#include "editor/projects.h"

#include <epoxy/gl.h>

#include <cstdio>

#include "editor/commands.h"
#include "model/terrain_templates.h"
#include "project/pictures.h"
#include "render/texture.h"

namespace {

constexpr int kMinimapSize = 512;  // px

glm::vec2 sizeOf(const Terrain& terrain) { return glm::vec2(terrain.resX - 1, terrain.resZ - 1) * terrain.cell; }

}  // namespace

bool Editor::openProject(const std::string& folder) {
    endDraw();
    auto project = std::make_unique<Project>();
    std::string error;
    if (!project->load(folder, &error)) {
        lastErrorText = "Couldn't open the project: " + error;
        toast(lastErrorText, 5);
        return false;
    }
    releaseContext();
    releaseMinimaps(*this);
    currentProject = std::move(project);
    currentWorld = selectedWorld = mapPath.empty() ? -1 : currentProject->find(mapPath);
    proposal.shown = false;
    canvas = {};
    if (mode != EditorMode::Project) prevMode = mode;
    mode = EditorMode::Project;
    buildContext();
    documentOpen = true;
    touchRecent(folder, true);
    const std::string opened =
        "Project " + currentProject->name + ": " + std::to_string(currentProject->worlds.size()) + " map(s)";
    toast(error.empty() ? opened : opened + " - can't read " + error, error.empty() ? 4 : 8);
    return true;
}

void Editor::closeProject() {
    releaseContext();
    releaseMinimaps(*this);
    currentProject.reset();
    currentWorld = selectedWorld = -1;
    if (mode == EditorMode::Project) mode = prevMode;
}

bool Editor::createProject(const std::string& folder, const std::string& name) {
    std::string error;
    if (!Project::create(folder, name, &error)) {
        lastErrorText = "New project failed: " + error;
        toast(lastErrorText, 5);
        return false;
    }
    closeDocument();
    if (!openProject(folder)) return false;
    toast("New project \"" + name + "\": drag a rectangle on the grid to create its first map", 8);
    return true;
}

void Editor::openProjectWorld(int i) {
    if (!currentProject || i < 0 || i >= int(currentProject->worlds.size())) return;
    if (i != currentWorld) {
        const std::string path = currentProject->path(currentProject->worlds[i]);
        // Where an untitled map shall go is the user's to say.
        if (dirty && mapPath.empty()) return ask(*this, kOpenPath, path);
        if (dirty) save(mapPath);
        if (dirty || !load(path)) return;
    }
    selectedWorld = currentWorld;
    mode = prevMode;
    toast("Editing " + currentProject->worlds[i].name + " (" + currentProject->name + ")", 4);
}

void Editor::addCurrentWorldToProject() {
    if (!currentProject) return;
    if (mapPath.empty())
        save(currentProject->dir + "/" + currentProject->uniqueFile("map"));
    else if (dirty)
        save(mapPath);
    if (dirty || mapPath.empty()) return;

    std::string error;
    const int i = currentProject->addWorldFile(mapPath, currentProject->freeSpotFor(sizeOf(network.terrain)), &error);
    if (i < 0) return toast("Add to project failed: " + error, 5);
    mapPath = currentProject->path(currentProject->worlds[i]);
    currentWorld = selectedWorld = i;
    buildContext();
    toast("Added to project " + currentProject->name, 4);
}

const Minimap& minimap(Editor& editor, int i) {
    const std::vector<ProjectWorld>& worlds = editor.currentProject->worlds;
    editor.minimaps.resize(worlds.size());
    Minimap& shown = editor.minimaps[i];
    const std::shared_ptr<Network>& network = worlds[i].network;
    if (shown.network == network) return shown;
    if (shown.texture) glDeleteTextures(1, &shown.texture);
    const bool draws = editor.geoCache.gpu;
    shown = {network, draws ? uploadTexture(renderMinimap(*network, kMinimapSize), false, false) : 0,
             findBindingPoints(*network)};
    return shown;
}

void releaseMinimaps(Editor& editor) {
    for (const Minimap& shown : editor.minimaps)
        if (shown.texture) glDeleteTextures(1, &shown.texture);
    editor.minimaps.clear();
}

void createFromProposal(Editor& editor) {
    NewWorld& wanted = editor.proposal;
    if (!editor.currentProject || !wanted.shown) return;
    wanted.shown = false;
    Project& project = *editor.currentProject;
    std::string error;
    const int i =
        project.createWorld(wanted.name, wanted.rect, &error, wanted.kind, wanted.seed, wanted.blends, editor.blendDistance);
    if (i < 0) return editor.toast("Create failed: " + error, 5);
    editor.selectedWorld = i;
    editor.toast("Created map " + project.worlds[i].name + " (" + mapTemplateName(wanted.kind) + "), double-click it to edit", 5);
    wanted.seed = randomSeed();
    editor.buildContext();
}

void blendMapEdges(Editor& editor, int i) {
    Project& project = *editor.currentProject;
    const bool open = i == editor.currentWorld;
    if (open && editor.dirty) editor.save(editor.mapPath);
    if (open && editor.dirty) return;  // or the map would come back without its last edits
    std::string error;
    if (project.blendIntoNeighbors(i, editor.blendDistance, &error)) {
        if (open) editor.load(editor.mapPath);
        editor.toast("Blended " + project.worlds[i].name + "'s edges into its neighbours", 3);
    } else if (!error.empty()) {
        editor.toast("Blending failed: " + error, 5);
    }
}

void saveProject(Editor& editor) {
    std::string error;
    if (!editor.currentProject->save(&error)) editor.toast("Saving the project failed: " + error, 5);
}

void worldPlaced(Editor& editor, int i) {
    if (editor.blendOnMove) blendMapEdges(editor, i);
    saveProject(editor);
    editor.buildContext();
}

void removeWorld(Editor& editor, int i) {
    editor.currentProject->remove(i);
    releaseMinimaps(editor);  // they stand in the order of the maps
    if (editor.currentWorld >= i) editor.currentWorld = editor.currentWorld == i ? -1 : editor.currentWorld - 1;
    editor.selectedWorld = -1;
    saveProject(editor);
    editor.buildContext();
}

void askForWorldFile(Editor& editor) {
    editor.showAddWorld = true;
    std::snprintf(editor.addWorldPath, sizeof editor.addWorldPath, "%s/", editor.mapsDir.c_str());
}
