#pragma once
// An OpenSCENARIO 1.x file as a strict reader takes it.

#include <pugixml.hpp>
#include <string>
#include <vector>

struct OscDocument {
    std::string path;
    pugi::xml_document xml;

    explicit OscDocument(const std::string& path);  // fails the test when it is no XML

    std::vector<std::string> values(const std::string& query) const;  // of attributes, in the order of the file
    std::string value(const std::string& query) const;                // the first; "-" = none

    // What OpenSCENARIO 1.2 does not allow: unknown or missing elements and attributes, and names that lead nowhere, here and in
    // the road network and the catalogues beside it. One line each.
    std::string faults() const;
};
