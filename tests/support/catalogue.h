#pragma once
// A catalogue of empty model files for tests that only ask which model stands where.

#include <string>
#include <vector>

class ScopedCatalogue {
public:
    explicit ScopedCatalogue(const std::vector<std::string>& names);  // of models in the starter pack
    ~ScopedCatalogue();
    ScopedCatalogue(const ScopedCatalogue&) = delete;
    ScopedCatalogue& operator=(const ScopedCatalogue&) = delete;

private:
    std::string root_;
};
