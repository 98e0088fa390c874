#include <cstdio>

#include "cli/cli.h"
#include "cli/modes.h"
#include "model/catalog.h"

int listAssetsMode(int, char**, const std::string& root) {
    findModels(root);
    for (const CatalogEntry& model : catalog())
        std::printf("%s\t%s\t%s\n", model.key.c_str(), model.category.c_str(), model.file.c_str());
    for (const std::string& pack : skippedPacks())
        std::fprintf(stderr, "left out, its licence is not verified: %s\n",
                     pack.empty() ? "files directly in the assets folder" : pack.c_str());
    return 0;
}
