#include "support/catalogue.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "model/catalog.h"

ScopedCatalogue::ScopedCatalogue(const std::vector<std::string>& names) : root_(testing::TempDir() + "models-XXXXXX") {
    if (!mkdtemp(root_.data())) throw std::runtime_error("no temporary folder");
    const std::filesystem::path pack = std::filesystem::path(root_) / kStarterPack;
    std::filesystem::create_directories(pack);
    for (const std::string& name : names) std::ofstream(pack / (name + ".obj")) << "x";
    initCatalog(root_);
}

ScopedCatalogue::~ScopedCatalogue() {
    initCatalog("");
    std::filesystem::remove_all(root_);
}
