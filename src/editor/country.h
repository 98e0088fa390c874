#pragma once

#include <string>

class Editor;

struct CountryQuestion {
    bool drivingSidePending = false;
};

void setCountry(Editor& editor, const std::string& key);
