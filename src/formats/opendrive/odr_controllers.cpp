#include "formats/opendrive/odr_writer.h"

namespace odr {

void addControllers(Run&, const JunctionSite&, const JunctionHeads&, Xml&) {}

}  // namespace odr
