#pragma once

// Restarts this program, once, with its memory in pages of 2 MB. A city's geometry fills gigabytes: asking for them in small
// pages takes as long as building it. Call it first of all, before anything is open. Where it can't be done the program just runs
// on.
void useLargePages(char** argv);
