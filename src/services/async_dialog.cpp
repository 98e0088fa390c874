#include "services/async_dialog.h"

#include <chrono>
#include <utility>

void AsyncDialog::start(int what, std::function<std::string()> ask) {
    if (result.valid()) return;
    kind = what;
    result = std::async(std::launch::async, std::move(ask));
}

bool AsyncDialog::poll(int& what, std::string& path) {
    if (!result.valid() || result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return false;
    path = result.get();
    what = kind;
    return true;
}
