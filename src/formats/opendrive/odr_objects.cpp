#include "formats/opendrive/odr_writer.h"

namespace odr {

void addRoadObjects(const Source&, ORoad&) {}

}  // namespace odr
