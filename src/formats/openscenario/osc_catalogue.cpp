// The built-in actors, as the entities of a scenario refer to them.

#include <algorithm>
#include <string_view>

#include "formats/openscenario/osc_axles.h"
#include "formats/openscenario/osc_writer.h"
#include "scenario/actor_catalogue.h"

namespace osc {

namespace {

void writeBody(Xml& xml, const ActorEntry& entry) {
    xml.leaf("ParameterDeclarations");
    const Nested box(xml, "BoundingBox");
    xml.leaf("Center", "x", number(axleToMiddle(entry)), "y", 0, "z", number(entry.height / 2));
    xml.leaf("Dimensions", "width", number(entry.width), "length", number(entry.length), "height", number(entry.height));
}

void writeAxle(Xml& xml, const char* name, const ActorEntry& entry, const char* steering, float x) {
    xml.leaf(name, "maxSteering", steering, "wheelDiameter", "0.65", "trackWidth", number(0.85f * entry.width), "positionX",
             number(x), "positionZ", "0.33");
}

void writeVehicle(Xml& xml, const ActorEntry& entry) {
    constexpr float kShortestWheelbase = 0.5f;  // m
    const Nested vehicle(xml, "Vehicle", "name", entry.id, "vehicleCategory", entry.category);
    writeBody(xml, entry);
    xml.leaf("Performance", "maxSpeed", number(entry.maxSpeed), "maxAcceleration", number(entry.maxAccel), "maxDeceleration",
             number(entry.maxDecel));
    {
        const Nested axles(xml, "Axles");
        writeAxle(xml, "FrontAxle", entry, "0.52", std::max(entry.wheelbase, kShortestWheelbase));
        writeAxle(xml, "RearAxle", entry, "0", 0);
    }
    const Nested properties(xml, "Properties");
    if (entry.kind == ActorKind::Emergency) xml.leaf("Property", "name", "emergency", "value", "true");
}

void writeEntry(Xml& xml, const ActorEntry& entry) {
    if (entry.kind != ActorKind::Pedestrian && entry.kind != ActorKind::Object) return writeVehicle(xml, entry);
    if (entry.kind == ActorKind::Pedestrian)
        xml.begin("Pedestrian", "name", entry.id, "mass", entry.id == "child" ? 30 : 80, "pedestrianCategory", "pedestrian",
                  "model3d", "");
    else
        xml.begin("MiscObject", "name", entry.id, "mass", 10, "miscObjectCategory", "obstacle");
    writeBody(xml, entry);
    xml.leaf("Properties");
    xml.end();
}

}  // namespace

const char* catalogueOf(ActorKind kind) {
    return kCatalogues[kind == ActorKind::Pedestrian ? 1 : kind == ActorKind::Object ? 2 : 0];
}

std::string catalogueText(const OscOptions& options, const char* catalogue) {
    return oscFile(options, catalogue, [catalogue](Xml& xml) {
        const Nested element(xml, "Catalog", "name", catalogue);
        for (const ActorEntry& entry : scenarioCatalogue())
            if (std::string_view(catalogueOf(entry.kind)) == catalogue) writeEntry(xml, entry);
    });
}

}  // namespace osc
