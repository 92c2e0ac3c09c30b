/*
 * Answers questions about errors, memory and the environment from the C library and the system.
 * Error numbers are translated through a fixed table, and environment names get a second try in
 * the other case.
 */
#include "net/runtime/system.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <system_error>
#include <utility>

#include <unistd.h>

#include "net/runtime/strings.h"

namespace net {

// Those that differ, of all that the stack tells apart.
constexpr std::pair<int, int> kPhoneErrorNumbers[] = {
    {EDEADLK, 11},       {EAGAIN, 35},   {EINPROGRESS, 36}, {EMSGSIZE, 40},     {ENOTSUP, 45},      {EAFNOSUPPORT, 47}, {EADDRINUSE, 48},
    {EADDRNOTAVAIL, 49}, {ENETDOWN, 50}, {ENETUNREACH, 51}, {ENETRESET, 52},    {ECONNABORTED, 53}, {ECONNRESET, 54},   {ENOBUFS, 55},
    {EISCONN, 56},       {ENOTCONN, 57}, {ETIMEDOUT, 60},   {ECONNREFUSED, 61}, {ENAMETOOLONG, 63}, {EHOSTDOWN, 64},    {EHOSTUNREACH, 65},
    {EUSERS, 68},        {EDQUOT, 69},   {ENOLCK, 77},      {ENOSYS, 78},       {ECANCELED, 89},
};

std::string SafeStrerror(int system_error) {
    const int before = errno;
    std::string text = std::generic_category().message(system_error);
    // Building the message may change errno, so the caller's value is put back.
    errno = before;
    return text;
}

int PhoneErrorNumber(int system_error) {
    for (const auto& [here, on_phone] : kPhoneErrorNumbers)
        if (here == system_error) return on_phone;
    // Numbers not in the table pass through unchanged.
    return system_error;
}

uint64_t PhysicalMemoryBytes() {
    const long pages = sysconf(_SC_PHYS_PAGES), page_size = sysconf(_SC_PAGESIZE);
    // sysconf gives -1 when it can't tell. Both factors are widened before multiplying, so the
    // product doesn't overflow a 32-bit long.
    return pages > 0 && page_size > 0 ? uint64_t(pages) * uint64_t(page_size) : 0;
}

// The first letter picks the case for the whole name: "http_proxy" becomes HTTP_PROXY,
// "Http_proxy" becomes http_proxy. An empty name, or one that doesn't start with a letter, comes
// back unchanged.
static std::string InOtherCaseThanFirstLetter(std::string name) {
    const auto is_lower = [](char c) { return c >= 'a' && c <= 'z'; };
    if (!is_lower(ToLowerAscii(name[0]))) return name;
    if (!is_lower(name[0])) return lowercaseAscii(name);
    for (char& c : name)
        if (is_lower(c)) c = char(c - 32);
    return name;
}

bool GetEnvironmentVariable(const std::string& name, std::string* value) {
    const char* found = std::getenv(name.c_str());
    if (!found) found = std::getenv(InOtherCaseThanFirstLetter(name).c_str());
    if (found && value) *value = found;
    return found;
}

}  // namespace net
