#pragma once
// A map that was exported to OpenDRIVE, as the document in the file. For questions that a path answers:
// `document.all("//signal[@name='Stop']")`.

#include <pugixml.hpp>
#include <string>
#include <vector>

#include "formats/opendrive/odr_export.h"

struct OdrDocument {
    pugi::xml_document xml;
    OdrStats stats;

    explicit OdrDocument(const Network& map);  // fails the test when the export does

    std::vector<pugi::xml_node> all(const std::string& path) const;
    int count(const std::string& path) const { return int(all(path).size()); }
    std::vector<std::string> values(const std::string& path) const;  // of attributes
};
