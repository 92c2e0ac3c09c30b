#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Where the search screen gets its suggestions, each a value of the source's own kind. Main thread.
class JEUGenericSuggestionDelegate {
public:
    using Suggestions = std::function<void(const Result<std::vector<Value>>&)>;  // an error's description is for the user
    virtual ~JEUGenericSuggestionDelegate() = default;
    virtual std::optional<std::string> promptText() { return std::nullopt; }
    virtual std::optional<std::string> textForObject(const Value& suggestion) = 0;
    virtual std::optional<std::string> subtextForObject(const Value& suggestion) = 0;
    /// Answers at once, later or never.
    virtual void userDidType(const std::string& text, Suggestions onSuggestionsReady) = 0;
    virtual void userDidSelectSuggestion(const Value& suggestion) = 0;

    virtual std::optional<std::vector<Value>> defaultSuggestions() { return std::nullopt; }  // for an empty field
    virtual std::optional<std::string> inputPlaceholderText() { return std::nullopt; }
    virtual std::optional<std::string> noResultsText() { return std::nullopt; }
};

/// A list that the user keeps by picking suggestions, such as the teams that they follow.
class JEUSettingsMultistringDelegate : public JEUGenericSuggestionDelegate {
public:
    virtual void userDidRemoveSubscriptionAtIndex(size_t index) = 0;
    virtual std::vector<Value> userSubscriptions() = 0;
    virtual size_t userSubscriptionCount() = 0;
    virtual Value userSubscriptionAtIndex(size_t index) = 0;
    virtual bool isSameValue(const Value& one, const Value& other) { return one == other; }  // which then isn't offered again
};

}  // namespace dulm
