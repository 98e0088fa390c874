#include "services/clock.h"

#include <chrono>
#include <ctime>

double nowSeconds() { return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count(); }

std::string localTime(const char* format, double seconds) {
    const std::time_t time = std::time_t(seconds);
    std::tm local{};
    char text[64];
    return {text, std::strftime(text, sizeof text, format, localtime_r(&time, &local))};
}

std::string clockTime(double seconds) { return localTime("%H:%M:%S", seconds); }
