#include "formats/opendrive/odr_writer.h"

namespace odr {

void addRoadSignals(const Source&, ORoad&) {}

bool runsProgram(const Node&) { return false; }

JunctionHeads addJunctionSignals(Run&, const JunctionSite&) { return {}; }

void addRoundaboutSigns(Run&, const EndRef&) {}

}  // namespace odr
