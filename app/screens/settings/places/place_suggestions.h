#pragma once
#include "app/screens/settings/list_source.h"

namespace dulm {

/// Finds places for the current account: those it picked lately while nothing is typed, else what the assistant's server suggests. Answers
/// that come late are dropped. Suggestions are `HXBPlaceSuggestion` messages. Main thread.
class JEUPlacesSuggestionDelegate : public NSObject, public JEUGenericSuggestionDelegate {
public:
    std::optional<std::string> promptText() override;
    std::optional<std::string> textForObject(const Value& place) override;
    std::optional<std::string> subtextForObject(const Value& place) override;
    void userDidType(const std::string& text, Suggestions onSuggestionsReady) override;
    void userDidSelectSuggestion(const Value& place) override;

private:
    std::string userInput_;
};

}  // namespace dulm
