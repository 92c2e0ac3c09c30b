// Of the in-memory cookie store, how cookies come from the backing store. A task that concerns one URL waits for the cookies of its key
// alone; all others wait for the full load. Tasks that come while those before them run take their place behind them.
#include <algorithm>

#include "net/cookies/cookie_rules.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

static const HistogramSite kTimeBlockedOnLoad =
    HistogramSite::Times("Cookie.TimeBlockedOnLoad", std::chrono::milliseconds(1), std::chrono::minutes(1));
static const HistogramSite kDuplicateCookies = HistogramSite::Counts("Net.NumDuplicateCookiesInDb", 1, 10000);

// Runs a task that needs all cookies, at once if there is no backing store or all are loaded,
// otherwise after the full load.
void InMemoryCookieStore::RunOrQueueTask(Closure task) {
    {
        AutoLock guard(lock_);
        // From here on FlushStore has something to pass to the backing store.
        initialized_ = true;
        if (backing_store_ && !full_load_finished_) {
            StartFullLoadOnce();
            tasks_waiting_for_load_.push_back(std::move(task));
            return;
        }
    }
    // Outside the guard, because the task takes lock_ itself.
    task();
}

// Runs a task that needs the cookies of one key. The key is loaded on its own even when a full
// load is under way, so the task need not wait for everything.
void InMemoryCookieStore::RunOrQueueTaskForURL(const QURL& url, Closure task) {
    {
        AutoLock guard(lock_);
        initialized_ = true;
        if (backing_store_ && !full_load_finished_) {
            if (WantsFullLoad()) StartFullLoadOnce();
            const std::string key = RegistrableDomainForScheme(url.Part(kScheme), url.Part(kHost));
            if (!loaded_keys_.contains(key)) {
                // An existing entry means that a load for this key is running, or that its tasks
                // are. Only the first task starts a load; the others join its queue.
                const auto [waiting, is_first] = tasks_waiting_for_key_.try_emplace(key);
                waiting->second.push_back(std::move(task));
                if (is_first)
                    backing_store_->LoadForKey(key, [self = shared_from_this(), key](std::vector<CanonicalCookie> cookies) {
                        self->KeyLoadDone(key, std::move(cookies));
                    });
                return;
            }
        }
    }
    task();
}

// Asks the field trial once and keeps the answer. Any group but "FetchWhenNecessary" starts the
// full load with the first task; that group leaves it to the first task that needs all cookies.
bool InMemoryCookieStore::WantsFullLoad() {
    if (!loads_all_at_first_access_)
        loads_all_at_first_access_ = FieldTrialFindGroupName("InMemoryCookieStoreFetchStrategy") != "FetchWhenNecessary";
    return *loads_all_at_first_access_;
}

void InMemoryCookieStore::StartFullLoadOnce() {
    if (std::exchange(full_load_started_, true)) return;
    // Holding the store by shared pointer keeps it alive until the load answers.
    backing_store_->LoadAll([self = shared_from_this(), start = TimeTicks::Now()](std::vector<CanonicalCookie> cookies) {
        self->FullLoadDone(start, std::move(cookies));
    });
}

// Also those that join the queue meanwhile. They run, and die, without the lock.
static void RunQueued(std::deque<Closure>& queue, std::unique_lock<Lock>& guard) {
    while (!queue.empty()) {
        // Taken out of the queue before the lock is let go, as others may add to the queue
        // meanwhile.
        Closure task = std::move(queue.front());
        queue.pop_front();
        guard.unlock();
        task();
        task = nullptr;
        // The lock is held again for the test of the queue and on return, so the caller can mark
        // the load as finished before another task slips in behind the last.
        guard.lock();
    }
}

void InMemoryCookieStore::FullLoadDone(TimeTicks start, std::vector<CanonicalCookie> cookies) {
    std::unique_lock guard(lock_);
    StoreLoadedCookies(std::move(cookies));
    // Measured before the waiting tasks run, so their own time does not count.
    kTimeBlockedOnLoad.AddTime(TimeTicks::Now() - start);
    RunQueued(tasks_waiting_for_load_, guard);
    // Set only once the queue is empty. Set earlier, it would let a new task overtake those still
    // waiting.
    full_load_finished_ = true;
    // Needed only to compare one load with the next, and no further task starts one.
    loaded_creation_times_.clear();
    loaded_keys_.clear();
}

void InMemoryCookieStore::KeyLoadDone(const std::string& key, std::vector<CanonicalCookie> cookies) {
    std::unique_lock guard(lock_);
    StoreLoadedCookies(std::move(cookies));
    RunQueued(tasks_waiting_for_key_[key], guard);
    // The entry must stay until its queue has run empty, since new tasks for the key are added to
    // it and RunQueued holds a reference to it.
    tasks_waiting_for_key_.erase(key);
    loaded_keys_.insert(key);
}

void InMemoryCookieStore::StoreLoadedCookies(std::vector<CanonicalCookie> cookies) {
    const auto has_control_character = [](const std::string& text) {
        // Without the cast, bytes from 0x80 up would be negative where char is signed, and would
        // count as control characters.
        return std::any_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) < 0x20; });
    };
    Candidates unsound;
    for (CanonicalCookie& cookie : cookies) {
        // Kept from load to load, so a cookie that came with its key is not inserted again by the
        // full load.
        if (!loaded_creation_times_.insert(cookie.creation_time).second) {
            LogError("Found cookies with duplicate creation times in backing store: {name='" + cookie.name + "', domain='" + cookie.domain +
                     "', path='" + cookie.path + "'}");
            continue;
        }
        if (oldest_access_hint_.IsNull() || cookie.last_access_time < oldest_access_hint_) oldest_access_hint_ = cookie.last_access_time;
        // Like the key, worked out before the cookie is moved into the map.
        const bool is_unsound = has_control_character(cookie.name) || has_control_character(cookie.value);
        const std::string key = KeyForDomain(cookie.domain);
        // Not written back, as it has just come from the backing store.
        const Position at = InternalInsertCookie(key, std::move(cookie), false);
        if (is_unsound) unsound.push_back(at);
    }
    // These are erased from the backing store as well, so they do not return with the next load.
    for (const Position& at : unsound) InternalDeleteCookie(at, true, DeletionCause::kControlCharacter);

    int duplicates = 0;
    std::set<std::string> keys;
    // The keys are gathered first because removing duplicates changes the map.
    for (const auto& [key, cookie] : cookies_) keys.insert(key);
    for (const std::string& key : keys) duplicates += RemoveDuplicatesForKey(key);
    kDuplicateCookies.Add(duplicates);
}

// Of equivalent cookies the latest stays.
int InMemoryCookieStore::RemoveDuplicatesForKey(const std::string& key) {
    Candidates ordered;
    for (auto [at, end] = cookies_.equal_range(key); at != end; ++at) ordered.push_back(at);
    std::stable_sort(ordered.begin(), ordered.end(), [](const Position& a, const Position& b) {
        const int order = CanonicalCookieOrder(a->second, b->second);
        // The newest comes first among equivalents. Three created at 10, 20 and 30 are ordered 30,
        // 20, 10; the first stays and two are removed.
        return order != 0 ? order < 0 : a->second.creation_time > b->second.creation_time;
    });
    int removed = 0;
    for (auto kept = ordered.begin(); kept != ordered.end();) {
        const CanonicalCookie& latest = (*kept)->second;
        const auto group_end =
            std::find_if(kept, ordered.end(), [&](const Position& at) { return CanonicalCookieOrder(at->second, latest) != 0; });
        // Never below zero, since the group holds at least the latest itself. This also means that
        // the loop moves on each time.
        const int duplicates = int(group_end - kept) - 1;
        if (duplicates > 0)
            LogError("Found " + std::to_string(duplicates) + " duplicate cookies for host='" + key + "', with {name='" + latest.name +
                     "', domain='" + latest.domain + "', path='" + latest.path + "'}");
        for (auto at = kept + 1; at != group_end; ++at) {
            const bool is_same_record = (*at)->second.creation_time == latest.creation_time;  // delivered twice, but stored once
            // For the same record delivered twice, only the copy in memory goes; erasing it from
            // the backing store would lose the cookie that stays.
            InternalDeleteCookie(*at, !is_same_record, DeletionCause::kDuplicate);
        }
        removed += duplicates;
        kept = group_end;
    }
    return removed;
}

}  // namespace net
