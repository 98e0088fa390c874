#pragma once

#include <string>
#include <vector>

struct SoftwareCredit {
    std::string name;  // with the version that really runs
    std::string authors, licence, homepage;
};

// What the program is built on, for the about page.
std::vector<SoftwareCredit> softwareCredits();
