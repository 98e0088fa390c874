#include "services/open_dialogs.h"

namespace {

std::stop_source& ending() {
    static std::stop_source source;
    return source;
}

}  // namespace

std::stop_token dialogStopToken() { return ending().get_token(); }
void endDialogs() { ending().request_stop(); }
