#pragma once
// Mends a map without asking: it makes the one-click fixes of the checks, one after another, as long as each of them helps.

#include <memory>
#include <string>

struct GeoCache;
struct Network;

inline constexpr int kMostFixes = 200;  // in one go

class AutoFixer {
public:
    // The geometry must be up to date, as far as `GeoDetail::Paint`, and stays so. `simulator` is a key of `simProfiles`, or
    // empty. With a `code` only its findings are mended, else all errors and warnings.
    AutoFixer(Network& map, GeoCache& cache, std::string simulator = "", std::string code = "");
    ~AutoFixer();

    // Makes the first fix that mends its finding and does no harm. Returns what was fixed and how, or nothing.
    std::string fixOne();

    // The codes of what is left for the user: errors and warnings that are mended only when asked for, and errors that no fix
    // mends. Empty where there are none.
    struct Left {
        std::string toDecide, toMend;
    };
    Left leftToUser() const;

private:
    class Work;
    std::unique_ptr<Work> work_;
};
