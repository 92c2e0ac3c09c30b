#pragma once
#include "analytics/data_store.h"

namespace dulm {

/// The parameters that a tracker adds to each hit: stored ones, computed ones (language, screen, client id, advertising identifier) where
/// none is stored, and two that nothing overrides. A value: every hit takes a copy to the library's thread, where it is built.
class DZWTrackerModel {
public:
    explicit DZWTrackerModel(std::shared_ptr<DZWDataStore> dataStore);

    /// Null for an unknown key. A computed one waits for the library's thread, so ask a copy, not under a lock.
    Value valueForKey(const std::string& key) const;
    void setValue(Value value, const std::string& key) { parameters_[key] = std::move(value); }
    DZWTrackerModel copyWithOverride(const Dictionary& parameters) const;

    /// On the library's thread. A changed advertising identifier is counted here, and gives this very hit a new client id.
    Dictionary buildDictionary() const;

    static void willSendScreenView();  // advances a counter that all trackers share

    bool allowIDFACollection = false;

private:
    struct Computed {
        const char* key;
        Value (*compute)(const DZWTrackerModel&);
    };
    static std::span<const Computed> computedParameters();
    Value idfa() const;
    Value adTargetingEnabled() const;
    Value crc() const;

    std::shared_ptr<DZWDataStore> dataStore_;
    Dictionary parameters_;
};

}  // namespace dulm
