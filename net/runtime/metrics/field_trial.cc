/*
 * Keeps the chosen group of each trial and tells observers when an enabled trial is first looked
 * up. That lookup also marks the trial, and the list of active groups holds just the trials that
 * are both marked and enabled. The registry's lock guards all of this.
 */
#include "net/runtime/metrics/field_trial.h"

namespace net {

void FieldTrialRegistry::AddTrial(const std::string& name, const std::string& default_group_name, bool is_enabled) {
    AutoLock guard(lock_);
    // A nameless group becomes "0", since an empty result means that the trial is unknown.
    trials_.insert({name, {default_group_name.empty() ? "0" : default_group_name, is_enabled}});
}

std::string FieldTrialFindGroupName(std::string_view trial_name) {
    FieldTrialRegistry* registry = ProcessInstance<FieldTrialRegistry>::Get();
    if (!registry) return "";
    AutoLock guard(registry->lock_);
    const auto found = registry->trials_.find(trial_name);
    if (found == registry->trials_.end()) return "";
    // By reference, so that the mark set below stays in the registry.
    auto& [name, trial] = *found;
    // The exchange comes first, so a disabled trial is marked too, though nobody is told.
    if (!std::exchange(trial.is_reported, true) && trial.is_enabled)
        registry->observers_->NotifyObservers(&FieldTrialRegistry::Observer::OnGroupSelected, name, trial.group_name);
    return trial.group_name;
}

std::vector<FieldTrialRegistry::ActiveGroup> FieldTrialRegistry::CollectActiveGroups() {
    std::vector<ActiveGroup> groups;
    FieldTrialRegistry* registry = ProcessInstance<FieldTrialRegistry>::Get();
    if (!registry) return groups;
    AutoLock guard(registry->lock_);
    for (const auto& [name, trial] : registry->trials_)
        if (trial.is_reported && trial.is_enabled) groups.push_back({name, trial.group_name});
    return groups;
}

}  // namespace net
