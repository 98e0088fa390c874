#include "model/stop.h"

namespace {

thread_local const std::atomic<bool>* current = nullptr;

}  // namespace

StopScope::StopScope(const std::atomic<bool>& stop) { current = &stop; }
StopScope::~StopScope() { current = nullptr; }

const std::atomic<bool>* stopFlag() { return current; }
