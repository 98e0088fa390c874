#pragma once
// What autosaves left behind when the program ended badly. The start screen offers the latest work; earlier work waits its turn.

#include <string>

struct AppContext;

// Once at the start: autosaves of sessions that are gone become recoveries. Beside another window of the program, this one then
// autosaves under names of its own.
void takeOverAutosaves(AppContext& app);

// The offered work was restored. What waits is offered next. Another window may have done so already: only work that was
// autosaved at the time `shown` goes.
void dropRecovery(const AppContext& app, double shown);
void discardRecovery(const AppContext& app, double shown);  // the same of work that is not wanted: it goes to the trash

// Whether a document was being edited when the program ended badly, and has changes that its file lacks. They are offered next.
bool offerRecoveryOf(const AppContext& app, const std::string& document);
