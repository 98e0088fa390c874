#pragma once
// The desktop's file dialogs that are open. Quitting ends them: it waits for no answer.

#include <stop_token>

std::stop_token dialogStopToken();
void endDialogs();
