// What the OpenDRIVE inspector shows of one road or one junction.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "editor/panels/windows/odr_inspector.h"
#include "formats/opendrive/odr_vocabulary.h"
#include "model/number_text.h"
#include "ui/widgets.h"
#include "validate/checks.h"

namespace {

using Hover = OdrInspector::Hover;

const char* kindName(const OdrGeometry& g) {
    switch (g.kind) {
        case OdrGeometry::Kind::Line:
            return "line";
        case OdrGeometry::Kind::Arc:
            return "arc";
        case OdrGeometry::Kind::Spiral:
            return "spiral";
        case OdrGeometry::Kind::ParamPoly3:
            return "paramPoly3";
        default:
            return "?";
    }
}

// The texts of a list, separated by commas; `none` for an empty one.
template <class Items, class Text>
std::string joined(const Items& items, const char* none, const Text& textOf) {
    std::string all;
    for (const auto& item : items) {
        const std::string text = textOf(item);
        if (!text.empty()) all += (all.empty() ? "" : ", ") + text;
    }
    return all.empty() ? none : all;
}

bool beginTable(const char* id, std::initializer_list<const char*> columns) {
    constexpr ImGuiTableFlags kLook = ImGuiTableFlags_RowBg | ImGuiTableFlags_BordersInnerV | ImGuiTableFlags_SizingFixedFit;
    if (!ImGui::BeginTable(id, int(columns.size()), kLook)) return false;
    for (const char* column : columns) ImGui::TableSetupColumn(column);
    if (**columns.begin()) ImGui::TableHeadersRow();
    return true;
}

void cell(const std::string& text) {
    ImGui::TableNextColumn();
    ImGui::TextUnformatted(text.c_str());
}

void kv(const char* label, const std::string& value) {
    ImGui::TableNextRow();
    ImGui::TableNextColumn();
    ImGui::TextDisabled("%s", label);
    cell(value);
}

std::string elevationText(const OdrRoad& road) {
    constexpr int kLooks = 32;
    // No "-0.0".
    const auto at = [&](double s) { return std::round(valueAt(road.elevation, s) * 10) / 10 + 0.0; };
    double lowest = 1e9, highest = -1e9;
    for (int i = 0; i <= kLooks; ++i) {
        const double z = at(i * road.length / kLooks);
        lowest = std::min(lowest, z);
        highest = std::max(highest, z);
    }
    return formatted("%.1f -> %.1f m (%.1f to %.1f)", at(0), at(road.length), lowest, highest);
}

std::string lineText(const OdrRoad& road) {
    std::map<std::string, int> kinds;
    for (const OdrGeometry& g : road.geometry) ++kinds[kindName(g)];
    return joined(kinds, "", [](const auto& kind) { return std::to_string(kind.second) + " " + kind.first; });
}

void roadHeader(OdrInspector& inspector, const OdrRoad& road) {
    ImGui::BeginGroup();
    if (beginTable("##hdr", {"", ""})) {
        kv("Road ID", road.id);
        kv("Name", road.name);
        kv("Length", formatted("%.2f m", road.length));
        kv("Junction", road.junction.empty() ? "none (-1)" : road.junction + " (connecting road)");
        kv("Rule", road.leftHand ? "LHT" : "RHT");
        kv("Type",
           joined(road.types, "-", [](const auto& type) { return formatted("%s from %.0f m", type.name.c_str(), type.s); }));
        kv("Reference line", lineText(road));
        kv("Elevation", elevationText(road));
        kv("Lane sections", std::to_string(road.sections.size()));
        ImGui::EndTable();
    }
    ImGui::EndGroup();
    if (ImGui::IsItemHovered()) inspector.mark(road.id);
}

void linkButton(OdrInspector& inspector, const char* label, const OdrLink& link) {
    ImGui::TextDisabled("%s", label);
    ImGui::SameLine();
    if (link.type.empty()) return ImGui::TextUnformatted("none");
    const std::string contact = link.contact.empty() ? "" : " (" + link.contact + ")";
    if (!ImGui::SmallButton((link.type + " " + link.id + contact + "##" + label).c_str())) return;
    link.type == "junction" ? inspector.pickJunctionByHand(link.id) : inspector.pickRoadByHand(link.id);
}

void selectOnMap(Editor& editor, OdrInspector& inspector, const OdrRoad& road) {
    const uint32_t id = mapRoadOf(road.name);
    if (!id || !road.junction.empty() || !editor.network.road(id) || !ImGui::SmallButton("Select it on the map")) return;
    editor.clearSelection();
    editor.sel = inspector.lastSelection = {SelKind::Road, id, -1};
}

void planView(OdrInspector& inspector, const OdrRoad& road) {
    if (!ImGui::CollapsingHeader("Reference line (planView)") || !beginTable("##geo", {"s", "x", "y", "hdg", "length", "type"}))
        return;
    constexpr double kDegrees = 57.29578;
    for (const OdrGeometry& g : road.geometry) {
        cell(formatted("%.2f", g.s));
        if (ImGui::IsItemHovered()) inspector.mark(Hover::Stretch, g.s, g.s + g.length);
        cell(fixedNumber(g.x, 2));
        cell(fixedNumber(g.y, 2));
        cell(fixedNumber(g.hdg * kDegrees, 1) + " deg");
        cell(formatted("%.2f", g.length));
        std::string kind = kindName(g);
        if (g.kind == OdrGeometry::Kind::Arc) kind += formatted("  R %.1f m", g.curvature ? 1 / g.curvature : 0);
        if (g.kind == OdrGeometry::Kind::Spiral) kind += formatted("  k %.4f -> %.4f", g.curvature, g.curvatureEnd);
        cell(kind);
    }
    ImGui::EndTable();
}

// A table of polynomials along the road, such as its elevation.
void profileSection(OdrInspector& inspector, const OdrRoad& road, const char* title, const std::vector<OdrPoly>& records) {
    if (!ImGui::CollapsingHeader(title)) return;
    if (records.empty()) return ImGui::TextDisabled("none (0)");
    if (!beginTable(title, {"s", "a", "b", "c", "d"})) return;
    for (size_t i = 0; i < records.size(); ++i) {
        const OdrPoly& record = records[i];
        cell(formatted("%.2f", record.s));
        if (ImGui::IsItemHovered())
            inspector.mark(Hover::Stretch, record.s, i + 1 < records.size() ? records[i + 1].s : road.length);
        for (const double value : {record.a, record.b, record.c, record.d}) cell(formatted("%.4g", value));
    }
    ImGui::EndTable();
}

std::string markText(const OdrLane::Mark& mark, bool always) {
    const bool plain = mark.colour.empty() || mark.colour == "standard";
    return plain && !always ? mark.type : mark.type + " " + mark.colour;
}

void laneRow(OdrInspector& inspector, const OdrLaneSection& section, const OdrLane& lane) {
    constexpr double kSameWidth = 0.001;  // m
    cell(formatted("Lane %d", lane.id));
    if (ImGui::IsItemHovered()) inspector.mark(Hover::Lane, section.s, section.end, 0, lane.id);
    cell(lane.type);
    const double from = valueAt(lane.widths, section.s), to = valueAt(lane.widths, section.end);
    cell(std::abs(to - from) < kSameWidth ? formatted("%.2f m", from) : formatted("%.2f -> %.2f m", from, to));
    const std::pair<const char*, int> links[] = {{"pred ", lane.pred}, {"succ ", lane.succ}};
    cell(joined(links, "-", [](const auto& link) { return link.second ? link.first + std::to_string(link.second) : ""; }));
    cell(joined(lane.marks, "-", [](const OdrLane::Mark& mark) { return markText(mark, false); }));
    cell(lane.level ? "yes" : "no");
}

// From the centre outwards.
void laneSide(OdrInspector& inspector, const OdrLaneSection& section, bool left) {
    std::vector<const OdrLane*> lanes;
    for (const OdrLane& lane : section.lanes)
        if (left ? lane.id > 0 : lane.id < 0) lanes.push_back(&lane);
    if (lanes.empty()) return;
    if (left) std::reverse(lanes.begin(), lanes.end());
    ImGui::TextDisabled(left ? "Left" : "Right");
    if (!beginTable(left ? "##left" : "##right", {"lane", "type", "width", "links", "road mark", "level"})) return;
    for (const OdrLane* lane : lanes) laneRow(inspector, section, *lane);
    ImGui::EndTable();
}

void laneSections(OdrInspector& inspector, const OdrRoad& road) {
    if (!ImGui::CollapsingHeader("Lane sections", ImGuiTreeNodeFlags_DefaultOpen)) return;
    for (size_t i = 0; i < road.sections.size(); ++i) {
        const OdrLaneSection& section = road.sections[i];
        ImGui::PushID(int(i));
        const bool open = ImGui::TreeNodeEx("##ls", ImGuiTreeNodeFlags_DefaultOpen, "Section %d: s %.2f - %.2f m", int(i) + 1,
                                            section.s, section.end);
        if (ImGui::IsItemHovered()) inspector.mark(Hover::Stretch, section.s, section.end);
        if (open) {
            laneSide(inspector, section, true);
            laneSide(inspector, section, false);
            if (const OdrLane* centre = section.lane(0))
                ImGui::TextDisabled("Centre lane 0: %s", joined(centre->marks, "no mark", [](const OdrLane::Mark& mark) {
                                                             return markText(mark, true);
                                                         }).c_str());
            ImGui::TreePop();
        }
        ImGui::PopID();
    }
}

// The label names the number, and the part behind "###" the header, so that it stays open when the number changes.
bool countedHeader(const char* name, size_t count) {
    return ImGui::CollapsingHeader(formatted("%s (%d)###%s", name, int(count), name).c_str());
}

void objects(OdrInspector& inspector, const OdrRoad& road) {
    if (!countedHeader("Objects", road.objects.size()) || !beginTable("##obj", {"id", "type", "name", "s", "t", "size"})) return;
    for (const OdrObject& object : road.objects) {
        cell(object.id);
        if (ImGui::IsItemHovered()) {
            const bool runs = object.repeated > 0;
            inspector.mark(runs ? Hover::Stretch : Hover::Point, object.s, object.s + (runs ? object.repeated : 0), object.t);
        }
        cell(object.type);
        cell(object.name);
        cell(formatted("%.1f", object.s));
        cell(fixedNumber(object.t, 2));
        cell(formatted("%.1f x %.1f x %.1f", object.length, object.width, object.height));
    }
    ImGui::EndTable();
}

void signals(OdrInspector& inspector, const OdrRoad& road) {
    if (!countedHeader("Signals", road.signals.size()) ||
        !beginTable("##sig", {"id", "name", "type", "s", "t", "facing", "dynamic"}))
        return;
    for (const OdrSignal& signal : road.signals) {
        cell(signal.id);
        if (ImGui::IsItemHovered()) inspector.mark(Hover::Point, signal.s, signal.s, signal.t);
        cell(signal.name);
        cell(signal.country + " " + signal.type + " " + signal.subtype);
        cell(formatted("%.1f", signal.s));
        cell(fixedNumber(signal.t, 2));
        cell(signal.orientation);
        cell(signal.dynamic ? "yes" : "no");
    }
    ImGui::EndTable();
}

bool roadButton(const std::string& road, const std::string& suffix) {
    ImGui::TableNextColumn();
    return ImGui::SmallButton(("road " + road + "##" + suffix).c_str());
}

}  // namespace

void odrRoadView(Editor& editor, OdrInspector& inspector, const OdrRoad& road) {
    roadHeader(inspector, road);
    ui::separatorText("Links");
    linkButton(inspector, "Predecessor", road.pred);
    linkButton(inspector, "Successor  ", road.succ);
    selectOnMap(editor, inspector, road);
    planView(inspector, road);
    profileSection(inspector, road, "Elevation", road.elevation);
    profileSection(inspector, road, "Superelevation", road.superelevation);
    profileSection(inspector, road, "Lane offset", road.laneOffset);
    laneSections(inspector, road);
    objects(inspector, road);
    signals(inspector, road);
}

void odrJunctionView(OdrInspector& inspector, const OdrJunction& junction) {
    if (beginTable("##jh", {"", ""})) {
        kv("Junction ID", junction.id);
        kv("Name", junction.name);
        kv("Connections", std::to_string(junction.connections.size()));
        kv("Controllers", std::to_string(junction.controllers.size()));
        ImGui::EndTable();
    }
    ui::separatorText("Connections");
    if (beginTable("##jc", {"id", "incoming", "connecting", "contact", "lane links"})) {
        std::vector<const OdrJunction::Connection*> connections;
        for (const OdrJunction::Connection& connection : junction.connections) connections.push_back(&connection);
        std::sort(connections.begin(), connections.end(), [](const auto* a, const auto* b) { return numericLess(a->id, b->id); });
        for (const OdrJunction::Connection* connection : connections) {
            cell(connection->id);
            if (ImGui::IsItemHovered()) inspector.mark(connection->connecting);
            if (roadButton(connection->incoming, "i" + connection->id)) inspector.pickRoadByHand(connection->incoming);
            if (roadButton(connection->connecting, "c" + connection->id)) inspector.pickRoadByHand(connection->connecting);
            if (ImGui::IsItemHovered()) inspector.mark(connection->connecting);
            cell(connection->contact == "start" ? "start" : "end");
            cell(joined(connection->lanes, "",
                        [](const auto& link) { return std::to_string(link.first) + " -> " + std::to_string(link.second); }));
        }
        ImGui::EndTable();
    }
    if (junction.controllers.empty()) return;
    ui::separatorText("Controllers");
    for (const std::string& controller : junction.controllers) ui::bullet("controller %s", controller.c_str());
}
