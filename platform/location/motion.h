#pragma once
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* CMErrorDomain = "CMErrorDomain";
enum CMError { CMErrorMotionActivityNotAvailable = 104, CMErrorMotionActivityNotAuthorized = 105 };

enum CMMotionActivityConfidence : int64_t {
    CMMotionActivityConfidenceLow = 0,
    CMMotionActivityConfidenceMedium = 1,
    CMMotionActivityConfidenceHigh = 2
};

/// What the phone's user does, from a moment on until the next activity begins. Several may hold at once: a car stands at a light.
struct CMMotionActivity {
    Date startDate;
    CMMotionActivityConfidence confidence = CMMotionActivityConfidenceHigh;
    bool unknown = false, stationary = false, walking = false, running = false, automotive = false, cycling = false;
    friend bool operator==(const CMMotionActivity&, const CMMotionActivity&) = default;
};

/// The application's door to the motion service. Its first use makes the phone ask its user for permission. May be used on any thread;
/// handlers run later, on the queue that is given with them.
class CMMotionActivityManager : public NSObject {
public:
    using Handler = std::function<void(const CMMotionActivity&)>;
    using QueryHandler = std::function<void(const std::vector<CMMotionActivity>&, const NSError&)>;

    static bool isActivityAvailable();

    /// The present activity, if there is one, and then each new one. Nothing at all without permission.
    void startActivityUpdatesToQueue(QueueRef queue, Handler handler);
    void stopActivityUpdates();
    /// The oldest first; that one may have begun before `from`.
    void queryActivityStartingFromDate(Date from, Date to, const QueueRef& queue, QueryHandler handler);
};

/// The motion service from the world's side, for tests and the simulator. May be used on any thread.
class MotionService : public NSObject {
public:
    static MotionService& current() { return shared<MotionService>(); }

    std::atomic<bool> isAvailable = true;
    std::atomic<bool> userAllows = true;
    std::atomic<Duration> queryTime = Duration(0);  // how long an answer takes
    bool hasPrompted() const { return hasPrompted_; }

    void begin(const CMMotionActivity& activity);  // in the order of their dates
    void moveAtSpeed(double metersPerSecond);      // begins what one does at that speed, unless the user does so already

private:
    friend class CMMotionActivityManager;
    struct Listener {
        std::weak_ptr<CMMotionActivityManager> manager;
        QueueRef queue;
        CMMotionActivityManager::Handler handler;
        void tell(const CMMotionActivity& activity) const;
    };
    Result<> askForAccess();

    std::atomic<bool> hasPrompted_ = false;
    Lock lock_;
    std::vector<CMMotionActivity> history_;
    std::vector<Listener> listeners_;
};

}  // namespace dulm
