#pragma once
#include <string>

namespace dulm {

/// The operations of the library that the service wants to hear of, each with its mark.
enum class DZWUsage : char {
    BuilderSet = 'A',
    BuilderSetAll = 'B',
    BuilderGet = 'C',
    SetCampaignParameters = 'D',
    TrackerGet = 'J',
    TrackerSet = 'K',
    TrackerSend = 'L',
    SetTrackUncaughtExceptions = 'e',
    TrackUncaughtExceptions = 'f',
    CreateTransaction = 'g',
    CreateException = 'h',
    CreateTiming = 'j',
    CreateSocial = 'k',
    TrackerWithName = 'n',
    DefaultTracker = 'o',
    SetDefaultTracker = 'p',
    SetOptOut = 'q',
    OptOut = 'r',
    Dispatch = 's',
    SetDispatchInterval = 't',
    CreateEvent = 'y',
    CreateItem = 'z',
    SetDryRun = '2',
    DryRun = '3',
    SetLogger = '4',
    RemoveTracker = '7',
    CreateScreenView = '9',
    CreateAppView = '-',
};

/// Notes which operations were used since the last hit, which carries the marks. Any thread may use it.
namespace DZWUsageTracker {
void trackAction(DZWUsage action);
std::string getUsageSequence();  // ".yL", or empty; the record begins anew
}  // namespace DZWUsageTracker

}  // namespace dulm
