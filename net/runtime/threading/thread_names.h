#pragma once
#include <cstdint>
#include <string>

namespace net {

/// Numbers and names of the process's threads. A number is never used again, and never 0. A thread of the platform has one as
/// soon as somebody asks.
uint32_t CurrentThreadId();
uint32_t NewThreadId();                                    // for a thread that is about to start,
void AdoptThreadId(uint32_t id, const std::string& name);  // which then takes it
void SetCurrentThreadName(const std::string& name);
const std::string& CurrentThreadName();  // empty when it has none
std::string GetThreadName(uint32_t id);  // empty when it has none, or has ended

}  // namespace net
