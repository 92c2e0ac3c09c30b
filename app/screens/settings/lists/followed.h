#pragma once
#include "app/screens/settings/list_source.h"
#include "assistant/client/account_preferences.h"
#include "foundation/config/preference_keys.h"
#include "voice/search/ngram_string_index.h"

namespace dulm {

/// A list among the current account's settings of the assistant. Main thread.
class JEUAbstractVeyMultistringDelegate : public NSObject, public JEUSettingsMultistringDelegate {
public:
    explicit JEUAbstractVeyMultistringDelegate(std::string preferenceKey) : preferenceKey(std::move(preferenceKey)) {}
    const std::string preferenceKey;

    void userDidRemoveSubscriptionAtIndex(size_t index) override;
    std::vector<Value> userSubscriptions() override;
    size_t userSubscriptionCount() override;
    Value userSubscriptionAtIndex(size_t index) override;
    void userDidSelectSuggestion(const Value& suggestion) override;
    std::optional<std::string> subtextForObject(const Value&) override { return std::nullopt; }
};

/// The teams that the user follows. All teams that there are come at once; they are searched here.
class JEUSettingsMultistringSportsDelegate : public JEUAbstractVeyMultistringDelegate {
public:
    JEUSettingsMultistringSportsDelegate() : JEUAbstractVeyMultistringDelegate(kJEUPrefQuembaVeySportsTeams) {}
    std::optional<std::string> textForObject(const Value& team) override;
    std::optional<std::string> subtextForObject(const Value& team) override;
    void userDidType(const std::string& text, Suggestions onSuggestionsReady) override;
    bool isSameValue(const Value& one, const Value& other) override;

protected:
    void didMake() override { fetchTeams(); }

private:
    void fetchTeams();
    std::optional<JEUNGramStringIndex> teams_;  // none until they have come
    bool isFetching_ = false;
    std::function<void(const NSError& error)> whenFetched_;  // for what was typed last before that
};

/// The stocks that the user follows.
class JEUSettingsMultistringStockDelegate : public JEUAbstractVeyMultistringDelegate {
public:
    JEUSettingsMultistringStockDelegate() : JEUAbstractVeyMultistringDelegate(kJEUPrefQuembaVeyStocksSymbols) {}
    std::optional<std::string> textForObject(const Value& stock) override;
    void userDidType(const std::string& text, Suggestions onSuggestionsReady) override;
    bool isSameValue(const Value& one, const Value& other) override;
};

/// Who brings the user's television: one at most, so the next one takes its place.
class JEUSettingsMultistringTVLineupDelegate : public JEUAbstractVeyMultistringDelegate {
public:
    JEUSettingsMultistringTVLineupDelegate() : JEUAbstractVeyMultistringDelegate(kJEUPrefQuembaVeyWhatToWatchTV) {}
    std::optional<std::string> textForObject(const Value& lineup) override;
    std::optional<std::string> subtextForObject(const Value& lineup) override;
    void userDidType(const std::string& text, Suggestions onSuggestionsReady) override;

    void userDidRemoveSubscriptionAtIndex(size_t index) override;
    size_t userSubscriptionCount() override { return userSubscriptionAtIndex(0).isNull() ? 0 : 1; }
    Value userSubscriptionAtIndex(size_t index) override;
    void userDidSelectSuggestion(const Value& suggestion) override;
};

}  // namespace dulm
