#include "document/json_fields.h"
#include "document/map_json.h"
#include "model/sign_catalogue.h"

namespace {

constexpr std::tuple kSign{
    Field{"id", &Sign::id, Written::Required}, Field{"road", &Sign::road},     Field{"s", &Sign::s},
    Field{"lateral", &Sign::lateral},          Field{"facing", &Sign::facing}, Field{"value", &Sign::value},
};

constexpr std::tuple kDecal{
    Field{"id", &Decal::id, Written::Required},
    Field{"kind", &Decal::kind},
    Field{"road", &Decal::road},
    Field{"s", &Decal::s},
    Field{"t", &Decal::t},
    Field{"rot", &Decal::rot},
    Field{"length", &Decal::length},
    Field{"pos", &Decal::pos, Written::Required},
};

constexpr std::tuple kPier{
    Field{"id", &Pier::id, Written::Required}, Field{"road", &Pier::road},   Field{"s", &Pier::s},
    Field{"lateral", &Pier::lateral},          Field{"width", &Pier::width},
};

constexpr std::tuple kBarrier{
    Field{"id", &Barrier::id, Written::Required},
    Field{"road", &Barrier::road},
    Field{"kind", &Barrier::kind},
    Field{"s0", &Barrier::s0},
    Field{"s1", &Barrier::s1},
    Field{"line", &Barrier::line},
    Field{"shift", &Barrier::shift},
};

constexpr std::tuple kArea{
    Field{"id", &Area::id, Written::Required},
    Field{"road", &Area::road},
    Field{"kind", &Area::kind},
    Field{"height", &Area::height},
};

constexpr std::tuple kTunnel{
    Field{"id", &Tunnel::id, Written::Required},
    Field{"road", &Tunnel::road},
    Field{"s0", &Tunnel::s0},
    Field{"s1", &Tunnel::s1},
    Field{"diameter", &Tunnel::diameter},
    Field{"auto", &Tunnel::automatic},
};

constexpr std::tuple kProp{
    Field{"id", &Prop::id, Written::Required},
    Field{"model", &Prop::model},
    Field{"pos", &Prop::pos, Written::Required},
    Field{"yaw", &Prop::yaw},
    Field{"scale", &Prop::scale},
};

constexpr size_t kFewestAreaPoints = 3;

Sign signFromJson(const json& in) {
    Sign sign = fromObject<kSign, Sign>(in);
    sign.facing = sign.facing < 0 ? -1 : 1;
    std::string kind = "stop";
    if (const json* name = find(in, "kind")) name->get_to(kind);
    sign.kind = signIndex(kind);
    return sign;
}

Area areaFromJson(const json& in) {
    Area area = fromObject<kArea, Area>(in);
    listFromJson(member(in, "pts"), area.pts,
                 [](const json& point) { return glm::vec2(toNumber<float>(point.at(0)), toNumber<float>(point.at(1))); });
    return area;
}

json routeToJson(const MapRoute& route) { return {{"name", route.name}, {"points", listToJson(route.points, pointJson)}}; }

MapRoute routeFromJson(const json& in) {
    MapRoute route;
    if (const json* name = find(in, "name")) name->get_to(route.name);
    listFromJson(member(in, "points"), route.points, pointFromJson);
    return route;
}

}  // namespace

// Signs name their kind, so that maps outlive a reordered catalogue.
json elementToJson(const Sign& sign) {
    const std::vector<SignDef>& kinds = signCatalogue();
    json out = toObject<kSign>(sign);
    out["kind"] = sign.kind >= 0 && size_t(sign.kind) < kinds.size() ? kinds[sign.kind].id : "stop";
    return out;
}

json elementToJson(const Area& area) {
    json out = toObject<kArea>(area);
    out["pts"] = listToJson(area.pts, [](const glm::vec2& p) { return json::array({savable(p.x, 0), savable(p.y, 0)}); });
    return out;
}

json elementToJson(const Decal& decal) { return toObject<kDecal>(decal); }
json elementToJson(const Pier& pier) { return toObject<kPier>(pier); }
json elementToJson(const Barrier& barrier) { return toObject<kBarrier>(barrier); }
json elementToJson(const Tunnel& tunnel) { return toObject<kTunnel>(tunnel); }
json elementToJson(const Prop& prop) { return toObject<kProp>(prop); }

void elementsToJson(const Network& map, json& document) {
    const auto write = [](const auto& element) { return elementToJson(element); };
    document["signs"] = listToJson(map.signs, write);
    document["decals"] = listToJson(map.decals, write);
    document["piers"] = listToJson(map.piers, write);
    document["barriers"] = listToJson(map.barriers, write);
    document["areas"] = listToJson(map.areas, write);
    document["tunnels"] = listToJson(map.tunnels, write);
    document["props"] = listToJson(map.props, write);
    if (!map.routes.empty()) document["routes"] = listToJson(map.routes, routeToJson);
}

void elementsFromJson(const json& document, Network& map) {
    listFromJson(member(document, "signs"), map.signs, signFromJson);
    std::erase_if(map.signs, [](const Sign& sign) { return sign.kind < 0; });
    listFromJson(member(document, "decals"), map.decals, fromObject<kDecal, Decal>);
    listFromJson(member(document, "piers"), map.piers, fromObject<kPier, Pier>);
    listFromJson(member(document, "barriers"), map.barriers, fromObject<kBarrier, Barrier>);
    listFromJson(member(document, "areas"), map.areas, areaFromJson);
    std::erase_if(map.areas, [](const Area& area) { return area.pts.size() < kFewestAreaPoints; });
    listFromJson(member(document, "tunnels"), map.tunnels, fromObject<kTunnel, Tunnel>);
    listFromJson(member(document, "props"), map.props, fromObject<kProp, Prop>);
    listFromJson(member(document, "routes"), map.routes, routeFromJson);
}
