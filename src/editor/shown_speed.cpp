#include "editor/shown_speed.h"

#include "model/country.h"
#include "model/speed.h"

namespace {

constexpr float kMphPerMs = 2.236936f;

std::string gShownKey;

}  // namespace

void setShownCountry(std::string_view key) { gShownKey = key; }
const CountryProfile& shownCountry() { return countryProfile(gShownKey); }
float shownPerMs() { return shownCountry().mph ? kMphPerMs : kKmhPerMs; }
float msToShown(float ms) { return ms * shownPerMs(); }
float kmhToShown(float kmh) { return speedShown(kmh, shownCountry()); }
float shownToKmh(float shown) { return speedFromShown(shown, shownCountry()); }

std::string speedFmt(const char* format) {
    constexpr std::string_view kKmh = "km/h", kMph = "mph";
    std::string result = format;
    if (!shownCountry().mph) return result;
    for (size_t at = 0; (at = result.find(kKmh, at)) != std::string::npos; at += kMph.size())
        result.replace(at, kKmh.size(), kMph);
    return result;
}
