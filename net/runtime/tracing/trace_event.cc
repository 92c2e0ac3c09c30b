/*
 * Fills one trace event in place and renders it as console text or trace values. Fill takes plain
 * pointers for names and texts; CopyStrings then puts those that may not outlive the call into one
 * shared string and points the event into it, so a copied event stays valid without copying the
 * text. AppendConsoleText and other users of the values go through AppendArgumentValue, which has
 * one overload for each kind of content.
 */
#include "net/runtime/tracing/trace_event.h"

#include <cmath>
#include <cstring>

#include "net/runtime/numbers.h"
#include "net/runtime/values.h"

namespace net {

void TraceEvent::Fill(uint32_t thread_id, TimeTicks timestamp, Phase phase, const TraceCategory& category, const char* name, uint64_t id,
                      std::span<const TraceArgument> arguments, unsigned flags) {
    timestamp_ = timestamp;
    duration_ = Duration::Microseconds(-1);
    id_ = id;
    category_ = &category;
    name_ = name;
    thread_id_ = thread_id;
    phase_ = phase;
    flags_ = flags;
    // Places without an argument are reset, since AppendConsoleText stops at the first one that
    // has no name.
    for (size_t i = 0; i < kMostArguments; ++i) arguments_[i] = i < arguments.size() ? arguments[i] : TraceArgument();
    // Has to come last, as it redirects the name and arguments set above.
    CopyStrings(flags & kCopyStrings);
}

// With `all`, plain texts are first turned into CopiedText. Without it, only the arguments given
// as CopiedText are copied, and the names keep their addresses.
void TraceEvent::CopyStrings(bool all) {
    std::vector<const char**> texts;
    if (all) {
        texts = {&name_, &arguments_[0].name, &arguments_[1].name};
        for (auto& argument : arguments_)
            if (const auto* text = std::get_if<const char*>(&argument.value)) argument.value = TraceArgument::CopiedText{*text};
    }
    for (auto& argument : arguments_)
        if (auto* copied = std::get_if<TraceArgument::CopiedText>(&argument.value)) texts.push_back(&copied->text);
    // Null names and texts stay null; strlen below couldn't take them.
    std::erase_if(texts, [](const char** text) { return !*text; });

    // The pointers are set in a second pass, because the string may move while it grows. "Load"
    // and "url" become "Load\0url\0", at offsets 0 and 5.
    std::string copies;
    for (const char** text : texts) copies.append(*text, std::strlen(*text) + 1);
    copied_strings_ = copies.empty() ? nullptr : std::make_shared<const std::string>(std::move(copies));
    size_t offset = 0;
    for (const char** text : texts) {
        const size_t size = std::strlen(*text) + 1;
        *text = copied_strings_->data() + offset;
        offset += size;
    }
}

void TraceEvent::AppendConsoleText(std::string& output) const {
    output.append(name_).append("[").append(category_->name).append("]");
    const char* separator = ", {";
    for (const auto& argument : arguments_) {
        if (!argument.name) break;
        output.append(separator).append(argument.name).append(":");
        AppendArgumentValue(argument.value, output);
        separator = ", ";
    }
    if (arguments_[0].name) output += "}";
}

/// With a point and a digit on both sides of it, so that readers of JSON see a number that needn't be whole.
static std::string DoubleAsJSON(double value) {
    // JSON has no NaN or infinity, so these go out as quoted texts.
    if (std::isnan(value)) return "\"NaN\"";
    if (std::isinf(value)) return value > 0 ? "\"Infinity\"" : "\"-Infinity\"";
    std::string text = FormatDouble(value);
    // "3" becomes "3.0", while "1e+20" already shows that it is no integer.
    if (text.find_first_of(".eE") == std::string::npos) text += ".0";
    // Steps over a minus sign: "-.5" becomes "-0.5".
    const size_t first = text[0] == '-';
    if (text[first] == '.') text.insert(first, "0");
    return text;
}

void TraceEvent::AppendArgumentValue(const TraceArgument::Content& value, std::string& output) {
    struct Append {
        std::string& output;
        void operator()(bool value) const { output += value ? "true" : "false"; }
        void operator()(uint64_t value) const { output += std::to_string(value); }
        void operator()(int64_t value) const { output += std::to_string(value); }
        void operator()(double value) const { output += DoubleAsJSON(value); }
        void operator()(const void* value) const {
            // Two quotes, "0x", sixteen digits and the closing zero take 21 bytes.
            char text[24];
            std::snprintf(text, sizeof text, "\"0x%llx\"", (unsigned long long)(uintptr_t(value)));
            output += text;
        }
        void operator()(const char* text) const { AppendEscapedJSONString(std::string_view(text ? text : "NULL"), true, output); }
        void operator()(TraceArgument::CopiedText copied) const { (*this)(copied.text); }
        void operator()(const std::shared_ptr<const TraceArgumentValue>& object) const { object->AppendAsTraceFormat(output); }
    };
    std::visit(Append{output}, value);
}

void TraceEvent::EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const {
    // The size covers the arguments themselves; only what they point to is added below.
    overhead.Add("TraceEvent", sizeof *this);
    if (copied_strings_) overhead.AddSharedString(*copied_strings_);
    for (const auto& argument : arguments_)
        if (const auto* object = std::get_if<std::shared_ptr<const TraceArgumentValue>>(&argument.value))
            (*object)->EstimateTraceMemoryOverhead(overhead);
}

}  // namespace net
