#pragma once
#include "platform/base/value.h"

namespace dulm {

/// The kinds of rows in the catalogue of events, each called like a function, and the names that become labels.
struct JEUAnalyticsEventKinds {
    using Label = std::optional<std::string>;

    struct Plain {
        const char *category, *action, *label = nullptr;
        void operator()() const;
    };
    struct Labelled {
        const char *category, *action;
        void operator()(const Label& label) const;
    };
    struct Timed {
        const char *category, *action;
        void operator()(double seconds) const;
    };
    struct Failure {
        const char *category, *action;
        void operator()(const NSError& error) const;
    };
    struct Spoken {
        const char *category, *action;
        void operator()(bool startedByHotword) const;
    };
    struct Switched {
        const char *category, *actionWhenOn, *actionWhenOff;
        void operator()(bool on) const;
    };
    struct Flagged {
        const char *category, *action, *labelWhenSet, *labelOtherwise;
        void operator()(bool flag) const;
    };
    struct Numbered {
        const char *category, *action;
        Label (*labelFor)(int64_t);
        void operator()(int64_t number) const;
        template <class E>
        requires std::is_enum_v<E>
        void operator()(E value) const { (*this)(int64_t(value)); }
    };

    /// What is told of an error of the speech kit. Its description leaves the phone: no token and no request may stand in it.
    struct SpeechFailure {
        int64_t code;
        Label errorDescription;
    };
    using SpeechError = std::optional<SpeechFailure>;

    static std::string formatErrorAsLabelString(const NSError& error);  // "domain:7"
    static std::string action(const std::string& action, bool withHotwordSuffixAppended);
    static Label nameForSource(int64_t signInSource);
    static Label nameForPaneType(int64_t paneType);
    static Label nameForLocationAuthorization(int64_t status);
    static Label labelForAccountCount(int64_t count);
    static Label decimalLabel(int64_t number) { return std::to_string(number); }
    static std::string recentTimingBucket(double seconds);  // "2 - 4 minutes"
    static std::string stripGlyphPrefix(const std::string& glyph);
    static std::string networkConnectionStatusLabel();
};

}  // namespace dulm
