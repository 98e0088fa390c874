// What changes on a map when it moves to another country.

#include "model/country.h"
#include "model/network.h"
#include "model/sign_catalogue.h"
#include "model/speed_signs.h"

void Network::setCountry(const std::string& key) {
    const bool wasMph = countryProfile(country).mph, mph = countryProfile(key).mph;
    changeLimits(*this, [&] {
        country = key;
        for (Sign& sign : signs) sign.value = valueInUnit(sign.kind, sign.value, wasMph, mph);
    });
}
