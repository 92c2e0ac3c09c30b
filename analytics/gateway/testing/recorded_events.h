#pragma once
#include "analytics/gateway/analytics.h"
#include "analytics/testing/recording_tracker.h"

namespace dulm {

/// What the application has logged, for a test in a simulated world; nothing of it is stored or sent. Make it before the events:
///
///     RecordedEvents events;
///     JEUAnalytics::settingsChanged("Locale");
///     EXPECT_THAT(events.take(), ElementsAre("Settings | Settings Changed | Locale"));
class RecordedEvents {
public:
    RecordedEvents();  // lets the gateway start, and forgets what that logs

    /// Since the last call: "category | action | label = value", as far as there is one; a timing begins with "timing: ".
    std::vector<std::string> take();
    const std::shared_ptr<RecordingTracker> tracker = make<RecordingTracker>();
};

}  // namespace dulm
