#pragma once
// What a scenario's changes of lane come to for the driver.

#include "model/network.h"

// How many lanes to the left, as the driver sees it, a change of lane takes its actor. Changes follow in the order of the list.
int lanesToLeft(const Network& map, const Scenario& scenario, int event);
