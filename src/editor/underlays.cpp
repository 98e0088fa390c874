// Images, elevation models and point clouds under the roads. The map only names their files; what was read of them is kept
// beside it, and follows the map's list through undo, redo and loading.

#include <imgui.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <utility>

#include "document/map_file.h"
#include "document/underlay_files.h"
#include "editor/editor.h"
#include "editor/panels/georeference.h"
#include "editor/underlay_pictures.h"
#include "editor/underlays.h"
#include "formats/terrain/placement.h"
#include "formats/terrain/shrink.h"
#include "services/files.h"

namespace fs = std::filesystem;

namespace {

constexpr uint64_t kMostPoints = 2'000'000;
constexpr float kToastSeconds = 6;
enum Kind : int { kImage, kElevation, kPoints };
constexpr int kByHeight = 0, kOwnColours = 3;

bool read(const std::string& path, int kind, UnderlayData& out, std::string& error) {
    if (kind == kPoints) return readLas(path, kMostPoints, out.cloud, &error);
    return readRaster(path, kind == kElevation, out.raster, &error, kLargestUnderlayPicture);
}

std::unique_ptr<UnderlayData> readFileOf(const UnderlayRef& layer, const std::string& path) {
    auto data = std::make_unique<UnderlayData>();
    data->sourcePath = layer.path;
    std::string error;
    data->failed = !read(path, layer.kind, *data, error);
    if (data->failed) data->status = "not found or unreadable: " + error;
    return data;
}

// Large pictures take seconds: those go on being read beside the drawing.
UnderlayData readAgain(const UnderlayRef& layer, const std::string& path) {
    constexpr auto kUnnoticed = std::chrono::milliseconds(100);
    UnderlayData data;
    data.reading = std::async(std::launch::async, readFileOf, layer, path);
    if (data.reading.wait_for(kUnnoticed) == std::future_status::ready) return std::move(*data.reading.get());
    data.sourcePath = layer.path;
    data.status = "being read";
    data.failed = true;
    return data;
}

void takeWhatWasRead(UnderlayData& data) {
    if (!data.reading.valid() || data.reading.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
    const std::unique_ptr<UnderlayData> read = data.reading.get();
    data = std::move(*read);
}

void uploadPoints(Editor& editor, const UnderlayRef& layer, UnderlayData& data, UnderlayGpu& gpu) {
    const GeoOrigin& origin = editor.network.geoOrigin;
    const Terrain& terrain = editor.network.terrain;
    std::vector<double> state = {double(layer.colourBy), layer.heightOffset};
    if (origin.set)
        state.insert(state.end(), {origin.lat, origin.lon, double(origin.crs), double(origin.utmZone), double(origin.utmSouth),
                                   origin.north, origin.scale, origin.height0});
    // Clouds that can't be placed lie in the middle of the map.
    state.insert(state.end(), {terrain.originX, terrain.originZ, terrain.cell, double(terrain.resX), double(terrain.resZ)});
    if (data.shown == state) return;
    data.shown = std::move(state);

    std::vector<glm::vec3> positions;
    pointsToMap(editor.network, data.cloud, positions, &data.status);
    for (glm::vec3& p : positions) p.y += layer.heightOffset;
    editor.renderer.uploadUnderlayPoints(gpu, positions, pointColours(data.cloud, positions, layer.colourBy));
}

// The way back from the map to the picture; nowhere for one without a size.
void findOnGround(UnderlayGpu& gpu, const Raster& raster, const double a[6]) {
    const double det = a[1] * a[5] - a[4] * a[2];
    if (!(std::abs(det) > 0)) return;
    const double width = det * raster.width, height = det * raster.height;
    gpu.across = glm::dvec3(a[5], -a[2], a[3] * a[2] - a[0] * a[5]) / width;
    gpu.down = glm::dvec3(-a[4], a[1], a[0] * a[4] - a[3] * a[1]) / height;
}

void uploadPicture(Editor& editor, const UnderlayRef& layer, UnderlayData& data, UnderlayGpu& gpu, bool drapeAgain) {
    const Raster& raster = data.raster;
    if (raster.width <= 0) return;
    const double pixel = std::hypot(layer.affine[1], layer.affine[4]);  // m
    const bool relief = !raster.heights.empty();
    const bool newPicture = !gpu.texture || (relief && pixel != data.shadedFor);
    const std::vector<double> state(layer.affine, layer.affine + 6);
    if (!newPicture && !drapeAgain && data.shown == state) return;
    data.shown = state;

    findOnGround(gpu, raster, layer.affine);
    const DrapedMesh mesh = drapedMesh(editor.network.terrain, raster.width, raster.height, layer.affine);
    const auto upload = [&](const std::vector<uint8_t>& rgba, int width, int height) {
        editor.renderer.uploadUnderlayImage(gpu, rgba.empty() ? nullptr : rgba.data(), width, height, mesh.positions,
                                            mesh.texcoords, mesh.indices);
    };
    if (!newPicture) return upload({}, 0, 0);
    if (!relief) return upload(raster.rgba, shrunk(raster.width, raster.shrink), shrunk(raster.height, raster.shrink));
    data.shadedFor = pixel;
    const Image picture = reliefPicture(raster, pixel);
    upload(picture.rgba, picture.width, picture.height);
}

}  // namespace

// A map that was moved together with its underlays still finds them.
Underlays::~Underlays() {
    for (UnderlayGpu& gpu : underlayGpu) renderer.destroyUnderlay(gpu);
    renderer.underlays = nullptr;
}

std::string underlayPath(const Editor& editor, const UnderlayRef& layer) { return underlayFile(layer.path, editor.mapPath); }

void addUnderlay(Editor& editor, const std::string& file) {
    const std::string extension = lowerExtension(file);
    UnderlayRef layer;
    UnderlayData data;
    layer.name = fs::path(file).filename().string();
    std::error_code code;
    layer.path = fs::absolute(file, code).string();
    layer.kind = extension == ".las" || extension == ".laz" ? kPoints : kImage;

    std::string error;
    bool known = read(file, layer.kind, data, error);
    if (known && data.raster.elevation) {
        layer.kind = kElevation;
        data.raster = {};
        known = read(file, layer.kind, data, error);
    }
    if (!known) return editor.toast("Cannot add " + layer.name + ": " + error, kToastSeconds);
    if (layer.kind == kPoints) {
        layer.colourBy = data.cloud.hasColour ? kOwnColours : kByHeight;
        layer.opacity = 1;
    } else {
        placeRaster(editor.network, data.raster, layer.affine, &layer.note);
    }
    data.sourcePath = layer.path;

    syncUnderlays(editor);  // so that the new layer's data comes last
    edit(editor, [&](Network& map) { map.underlays.push_back(layer); });
    editor.work->underlays->underlayData.push_back(std::move(data));
    editor.work->underlays->underlaysDirty = editor.work->underlays->underlayAdded = editor.geoWindow->showGeoWindow = true;
    editor.toast(layer.name + " added" + (layer.note.empty() ? "" : ": " + layer.note), kToastSeconds);
}

void syncUnderlays(Editor& editor) {
    const std::vector<UnderlayRef>& layers = editor.network.underlays;
    const auto belongs = [](const UnderlayRef& layer, const UnderlayData& data) { return layer.path == data.sourcePath; };
    if (std::equal(layers.begin(), layers.end(), editor.work->underlays->underlayData.begin(),
                   editor.work->underlays->underlayData.end(), belongs))
        return;
    editor.work->underlays->underlaysDirty = true;
    std::vector<UnderlayData> old = std::exchange(editor.work->underlays->underlayData, {});
    for (const UnderlayRef& layer : layers) {
        const auto known = std::find_if(old.begin(), old.end(), [&](const UnderlayData& data) { return belongs(layer, data); });
        if (known == old.end()) {
            editor.work->underlays->underlayData.push_back(readAgain(layer, underlayPath(editor, layer)));
        } else {
            editor.work->underlays->underlayData.push_back(std::move(*known));
            old.erase(known);
        }
    }
}

// Every frame. Most change nothing but a layer's opacity; pictures are laid on changed ground once the mouse button is free.
void buildUnderlays(Editor& editor) {
    syncUnderlays(editor);
    if (!editor.geoCache.gpu) return;
    if (editor.work->underlays->underlaysDirty) {
        for (UnderlayGpu& gpu : editor.work->underlays->underlayGpu) editor.renderer.destroyUnderlay(gpu);
        editor.work->underlays->underlayGpu.assign(editor.network.underlays.size(), {});
        for (UnderlayData& data : editor.work->underlays->underlayData) data.shown.clear();
        editor.work->underlays->underlaysDirty = false;
    }
    const bool settled = editor.revision != editor.work->underlays->underlayRevision && !ImGui::IsMouseDown(0);
    if (settled) editor.work->underlays->underlayRevision = editor.revision;
    for (size_t i = 0; i < editor.work->underlays->underlayGpu.size(); ++i) {
        const UnderlayRef& layer = editor.network.underlays[i];
        UnderlayData& data = editor.work->underlays->underlayData[i];
        UnderlayGpu& gpu = editor.work->underlays->underlayGpu[i];
        takeWhatWasRead(data);
        gpu.visible = layer.visible && !data.failed;
        gpu.opacity = layer.opacity;
        gpu.pointSize = layer.pointSize;
        if (data.failed) continue;
        if (layer.kind == kPoints)
            uploadPoints(editor, layer, data, gpu);
        else
            uploadPicture(editor, layer, data, gpu, settled);
    }
    editor.renderer.underlays = &editor.work->underlays->underlayGpu;
}
