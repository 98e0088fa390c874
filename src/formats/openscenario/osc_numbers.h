#pragma once
// The numbers of OpenSCENARIO files, which may be parameters or sums over them. Private to the reader.

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace osc {

using Texts = std::map<std::string, std::string, std::less<>>;  // what parameters stand for

// The number that a text begins with, in any locale. Empty for none, and for those that no scenario can mean.
std::optional<double> plainNumber(std::string_view text);

// The text with each "$name" replaced, as far as `values` knows it. Left as it is when it would get too long: texts that name
// each other could fill the memory.
std::string filledIn(std::string_view text, const Texts& values);

// "12.5", "$speed" or "${($speed + 5) / 3.6}". Empty for what cannot be read. A divisor of 0 counts as 1.
std::optional<double> numberIn(std::string_view text, const Texts& values);

// The parameter that a text names or that its sum begins with; empty for none.
std::string_view parameterIn(std::string_view text);

}  // namespace osc
