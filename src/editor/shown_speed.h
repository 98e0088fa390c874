#pragma once
// Speeds in the unit of the open map's country, as every panel shows them. Only for the thread that draws.

#include <string>
#include <string_view>

struct CountryProfile;

void setShownCountry(std::string_view key);
const CountryProfile& shownCountry();
float shownPerMs();
float msToShown(float ms);
float kmhToShown(float kmh);
float shownToKmh(float shown);
std::string speedFmt(const char* format);  // a printf format, its "km/h" replaced where mph is shown
