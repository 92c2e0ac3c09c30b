#include "app/testing/marks.h"

#include <cstring>

#include "foundation/categories/url_arguments.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"

namespace dulm {

std::vector<std::string> waysInBase64(std::string_view text) {
    std::vector<std::string> ways;
    for (size_t before = 0; before < 3; ++before) {
        const size_t first = (before * 8 + 5) / 6, end = (before + text.size()) * 8 / 6;  // letters that say nothing of the neighbours
        for (const Base64 alphabet : {Base64::standard, Base64::webSafe})
            ways.push_back(base64FromBytes(std::string(before, ' ') + std::string(text), alphabet).substr(first, end - first));
    }
    return ways;
}

uint32_t Marks::beginningOf(const char* text) {
    uint32_t beginning = 0;
    std::memcpy(&beginning, text, sizeof beginning);
    return beginning;
}

void Marks::addForm(const Mark& mark, const std::string& form, bool isNumber) {
    const uint32_t beginning = beginningOf(form.data());
    auto& neighbours = forms_[beginning];
    if (std::ranges::find(neighbours, form, &Form::text) != neighbours.end()) return;
    neighbours.push_back({form, &mark, isNumber});
    beginnings_.set(bitOf(beginning));
}

void Marks::addText(const Mark& mark, const std::string& text) {
    const std::string escaped = bvk_stringByEscapingForURLArgument(text);
    for (const std::string& form : {text, escaped, replaceAll(escaped, "%20", "+"), bvk_stringByEscapingForURLArgument(escaped)})
        addForm(mark, form);
    for (const std::string& form : waysInBase64(text)) addForm(mark, form);
}

void Marks::add(const std::string& owner, const std::string& name, const std::string& text) {
    if (text.size() < 6) fail("too short for a mark: " + text);
    std::lock_guard guard(mutex_);
    addText(all_.emplace_back(Mark{owner, name}), text);
}

static std::string bytesOf(const auto& number) { return {reinterpret_cast<const char*>(&number), sizeof number}; }

static std::string variable(uint64_t number) {
    std::string bytes;
    for (; number >= 0x80; number >>= 7) bytes += char(number | 0x80);
    return bytes + char(number);
}

void Marks::add(const std::string& owner, const std::string& name, CLLocationCoordinate2D place) {
    std::lock_guard guard(mutex_);
    const Mark& mark = all_.emplace_back(Mark{owner, name});
    const auto addBytes = [&](const std::string& bytes) {
        addForm(mark, bytes);
        for (const std::string& form : waysInBase64(bytes)) addForm(mark, form);
    };
    for (const double degrees : {place.latitude, place.longitude}) {
        addForm(mark, format("%.4f", degrees), true);  // not in base64, where a time of day may look the same
        addBytes(bytesOf(degrees));
    }
    // Single numbers of a message are so short that they come by chance.
    for (const double rest : {0.0, 0.5}) {
        const auto latitude = int64_t(place.latitude * 1e7 + rest), longitude = int64_t(place.longitude * 1e7 + rest);
        addText(mark, std::to_string(latitude));
        addBytes(bytesOf(int32_t(latitude)) + "\x15" + bytesOf(int32_t(longitude)));
        addBytes(variable(uint64_t(latitude)) + "\x10" + variable(uint64_t(longitude)));
        addBytes(variable(uint64_t(latitude) * 2) + "\x10" + variable(uint64_t(longitude) * 2));
    }
}

std::vector<Marks::Found> Marks::in(std::string_view text) const {
    std::lock_guard guard(mutex_);
    std::vector<Found> found;
    for (size_t at = 0; at + sizeof(uint32_t) <= text.size(); ++at) {
        const uint32_t beginning = beginningOf(text.data() + at);
        if (!beginnings_[bitOf(beginning)]) continue;
        const auto forms = forms_.find(beginning);
        if (forms == forms_.end()) continue;
        const bool isInNumber = at > 0 && text[at - 1] >= '0' && text[at - 1] <= '9';
        for (const Form& form : forms->second)
            if (!(form.isNumber && isInNumber) && text.substr(at).starts_with(form.text)) found.push_back({form.mark, at});
    }
    return found;
}

}  // namespace dulm
