#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "net/runtime/process_instance.h"
#include "net/runtime/threading/thread_safe_observer_list.h"

// Named experiments, whose groups choose between variants of a behaviour. The application runs none, so whoever asks takes his default;
// a test reaches the other variants with a registry of its own.

namespace net {

/// Empty when there is no such trial. For any thread.
std::string FieldTrialFindGroupName(std::string_view trial_name);

/// Is the process's for as long as it lives; there is one at a time. It must outlive the threads that ask.
class FieldTrialRegistry {
public:
    struct ActiveGroup {
        std::string trial_name, group_name;
        friend bool operator==(const ActiveGroup&, const ActiveGroup&) = default;
    };
    class Observer {
    public:
        virtual ~Observer() = default;
        /// When somebody has asked for the group for the first time; on the observer's own thread.
        virtual void OnGroupSelected(const std::string& trial_name, const std::string& group_name) = 0;
    };

    /// Everybody is in its default group, which without a name goes by its number, "0". One that isn't enabled answers, but is never
    /// reported.
    void AddTrial(const std::string& name, const std::string& default_group_name, bool is_enabled = true);
    void AddObserver(Observer* observer) { observers_->AddObserver(observer); }
    void RemoveObserver(Observer* observer) { observers_->RemoveObserver(observer); }

    /// Of the enabled trials that somebody has asked for, in the order of their names.
    static std::vector<ActiveGroup> CollectActiveGroups();

private:
    friend std::string FieldTrialFindGroupName(std::string_view trial_name);
    struct FieldTrial {
        std::string group_name;
        bool is_enabled;
        bool is_reported = false;
    };

    Lock lock_;
    std::map<std::string, FieldTrial, std::less<>> trials_;
    const std::shared_ptr<ThreadSafeObserverList<Observer>> observers_ = std::make_shared<ThreadSafeObserverList<Observer>>();
    const ProcessInstance<FieldTrialRegistry> instance_{this};
};

}  // namespace net
