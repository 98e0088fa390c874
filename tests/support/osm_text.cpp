#include "support/osm_text.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

namespace {

std::string degrees(double metres, double perDegree) {
    char text[32];
    std::snprintf(text, sizeof text, "%.9f", metres / perDegree);
    return text;
}
std::string lat(double north) { return degrees(north, 110574.2758); }
std::string lon(double east) { return degrees(east, 111319.4908); }

std::string tagsOf(const OsmTags& tags) {
    std::string text;
    for (const auto& [key, value] : tags) text += "<tag k=\"" + key + "\" v=\"" + value + "\"/>";
    return text;
}

}  // namespace

int OsmText::node(double east, double north, const OsmTags& tags) {
    body_ += "<node id=\"" + std::to_string(++nodes_) + "\" lat=\"" + lat(north) + "\" lon=\"" + lon(east) + "\">" +
             tagsOf(tags) + "</node>\n";
    return nodes_;
}

void OsmText::way(const std::vector<int>& nodes, const OsmTags& tags) {
    body_ += "<way id=\"1\">";
    for (const int node : nodes) body_ += "<nd ref=\"" + std::to_string(node) + "\"/>";
    body_ += tagsOf(tags) + "</way>\n";
}

void OsmText::bounds(double west, double south, double east, double north) {
    bounds_ += "<bounds minlat=\"" + lat(south) + "\" minlon=\"" + lon(west) + "\" maxlat=\"" + lat(north) + "\" maxlon=\"" +
               lon(east) + "\"/>\n";
}

std::string OsmText::text() const { return "<osm version=\"0.6\">\n" + bounds_ + body_ + "</osm>\n"; }

std::string OsmText::save() const {
    const std::string path = testing::TempDir() + "korvantis_import.osm";
    std::ofstream(path) << text();
    return path;
}
