#pragma once
// The country whose conventions an imported town gets.

#include <string>

// Whether the place, in degrees, is known as one where traffic keeps to the left.
bool keepsLeftAt(double lat, double lon);

// The key of the country with that side of the road and that unit of limits. `lon` is 0 or NaN where the place is not known.
std::string countryOf(bool drivesLeft, bool mph, double lon);
