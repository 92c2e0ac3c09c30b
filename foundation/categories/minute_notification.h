#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

constexpr const char* kJEUMinuteNotificationName = "kJEUMinuteNotificationName";

class JEUMinuteNotificationProvider;

/// Who sends the notification. The timer holds it, and so doesn't hold the provider.
class JEUMinuteNotificationPoster : public NSObject {
public:
    void minuteTick();
    std::weak_ptr<JEUMinuteNotificationProvider> provider;
};

/// As long as it lives, "kJEUMinuteNotificationName" is posted just after each minute begins, while the application is in the
/// foreground, and at once when it returns there. Lives on the main thread.
class JEUMinuteNotificationProvider : public NSObject {
public:
    ~JEUMinuteNotificationProvider() override;
    const std::shared_ptr<JEUMinuteNotificationPoster>& poster() const { return poster_; }

private:
    void didMake() override;
    void startTimer();
    void tickNextMinute();
    void applicationDidEnterBackground();

    const std::shared_ptr<JEUMinuteNotificationPoster> poster_ = make<JEUMinuteNotificationPoster>();
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
