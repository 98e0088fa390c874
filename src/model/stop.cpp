#include "model/stop.h"

#include <utility>

namespace {

thread_local const std::atomic<bool>* current = nullptr;

}  // namespace

StopScope::StopScope(const std::atomic<bool>& stop) : outer_(std::exchange(current, &stop)) {}
StopScope::~StopScope() { current = outer_; }

const std::atomic<bool>* stopFlag() { return current; }
