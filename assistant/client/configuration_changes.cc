/*
 * Merges one configuration of changes into another, and translates between a preference key with
 * its value and such a change. Applying and joining share mergeConfiguration and differ only in
 * Removals: applying drops what is marked as removed, while joining keeps the mark so that it can
 * still be carried out later.
 */
#include "assistant/client/configuration_changes.h"

#include "assistant/card_rules/support.h"
#include "foundation/config/preference_keys.h"

namespace dulm {

namespace {
using Setting = HXBTarnwellConfiguration_Setting;

Value valueOfSetting(const Setting& setting) {
    if (setting.hasBoolValue()) return setting.boolValue();
    if (setting.hasIntValue()) return setting.intValue();
    if (setting.hasStringValue()) return setting.stringValue();
    return {};
}

// A null value leaves the setting with its key alone, which isRemoval reads as the mark for
// removing it.
std::shared_ptr<Setting> settingWithValue(const std::string& key, const Value& value) {
    const auto setting = make<Setting>();
    setting->setKey(key);
    const auto* number = value.getIf<Number>();
    // A boolean is a Number too, so its kind is asked first; otherwise a switch would be saved as
    // an integer.
    if (number && number->kind() == Number::Boolean)
        setting->setBoolValue(number->boolean());
    else if (number)
        setting->setIntValue(number->int64());
    else if (!value.isNull())
        setting->setStringValue(value.string());
    return setting;
}

bool concernTheSame(const Setting& a, const Setting& b) { return a.key() == b.key(); }
bool concernTheSame(const HXBTeam& a, const HXBTeam& b) { return isSameTeam(a, b); }
bool concernTheSame(const HXBStock& a, const HXBStock& b) { return isSameStock(a, b); }
// The element of the list comes first, so one that names no provider matches no change.
bool concernTheSame(const HXBVodProvider& a, const HXBVodProvider& b) { return a.hasProvider() && a.provider() == b.provider(); }

bool isRemoval(const Setting& change) { return valueOfSetting(change).isNull(); }
bool isRemoval(const HXBTeam& change) { return change.hidden(); }
bool isRemoval(const HXBStock& change) { return change.deleted(); }
bool isRemoval(const HXBVodProvider& change) { return change.deleted(); }

enum class Removals { CarryOut, Keep };

template <class M>
void mergeList(const PBArrayOf<std::shared_ptr<M>>& changes, const PBArrayOf<std::shared_ptr<M>>& list, Removals removals) {
    for (auto&& change : changes) {
        auto elements = list.vector();
        // The old element goes in either case, so carrying out a removal just means not putting
        // anything back.
        std::erase_if(elements, [&](auto& element) { return concernTheSame(*element, *change); });
        // Carrying out [A, B] on [C] gives [A, C] and then [B, A, C]. Joining a later A' to [A, B]
        // gives [B, A'], and carrying that out on [C] gives [A', B, C], the same as applying both
        // sets in turn.
        if (removals == Removals::Keep)
            elements.push_back(change);  // changes stay in the order in which they were made
        else if (!isRemoval(*change))
            elements.insert(elements.begin(), change);
        list.removeAll();
        for (const auto& element : elements) list.add(element);
    }
}

void mergeConfiguration(const HXBTarnwellConfiguration& changes, HXBTarnwellConfiguration& into, Removals removals) {
    const auto video = changes.tvVideoConfiguration();
    mergeList(changes.settingArray(), into.settingArray(), removals);
    mergeList(changes.sports()->sportTeamPlayerArray(), into.sports()->sportTeamPlayerArray(), removals);
    mergeList(changes.stockQuotes()->stockDataArray(), into.stockQuotes()->stockDataArray(), removals);
    mergeList(video->vodProviderArray(), into.tvVideoConfiguration()->vodProviderArray(), removals);
    // The line-up is a single message, so a later one replaces it; changes without one leave it
    // alone.
    if (video->hasTvLineup()) into.tvVideoConfiguration()->setTvLineup(video->tvLineup());
}
}  // namespace

void applyConfigurationChanges(const HXBTarnwellConfiguration& changes, HXBTarnwellConfiguration& configuration) {
    mergeConfiguration(changes, configuration, Removals::CarryOut);
}

void addConfigurationChanges(const HXBTarnwellConfiguration& later, HXBTarnwellConfiguration& earlier) {
    mergeConfiguration(later, earlier, Removals::Keep);
}

Value configurationValueForKey(const HXBTarnwellConfiguration& configuration, const std::string& key) {
    const auto video = configuration.tvVideoConfiguration();
    if (key == kJEUPrefQuembaVeySportsTeams) return configuration.sports()->sportTeamPlayerArray().array()->array();
    if (key == kJEUPrefQuembaVeyStocksSymbols) return configuration.stockQuotes()->stockDataArray().array()->array();
    if (key == kJEUPrefQuembaVeyTVLineup) return isTVLineupValid(*video) ? Value(video->tvLineup()) : Value();
    // A provider's key gives true or false by whether the list has it, and not null.
    if (const auto provider = VODProviderValueFromPrefsString(key)) return VODProviderWithProvider(*video, *provider) != nullptr;
    const auto setting = firstMessageWhere(configuration.settingArray(), [&](auto& one) { return one.key() == key; });
    return setting ? valueOfSetting(*setting) : Value();
}

std::shared_ptr<HXBTarnwellConfiguration> configurationChangeForKey(const std::string& key, const Value& value) {
    const auto change = make<HXBTarnwellConfiguration>();
    const auto video = change->tvVideoConfiguration();
    if (key == kJEUPrefQuembaVeyTVLineup) {
        clearTVLineup(*video);
        // Copied, so that the change shares nothing with the caller's message.
        if (const auto lineup = value.object<HXBTarnwellConfiguration_TvLineup>()) video->setTvLineup(deepCopyOf(*lineup));
    } else if (const auto provider = VODProviderValueFromPrefsString(key)) {
        addVODProviderWithProvider(*video, *provider);
        // A provider that is switched off is still added, as the merge needs an element to tell
        // which one is to go.
        if (!value.boolean()) VODProviderWithProvider(*video, *provider)->setDeleted(true);
    } else if (key != kJEUPrefQuembaVeySportsTeams && key != kJEUPrefQuembaVeyStocksSymbols) {
        change->settingArray().add(settingWithValue(key, value));
    }
    return change;
}

}  // namespace dulm
