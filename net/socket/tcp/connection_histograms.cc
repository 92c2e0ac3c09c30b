/*
 * Sends connection types and the use made of connections to histograms. A SocketUseHistory adds
 * one sample at each Reset and one when destroyed.
 */
#include "net/socket/tcp/connection_histograms.h"

#include <array>
#include <atomic>

#include "net/runtime/metrics/histogram_site.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {

const HistogramSite kHadConnectionType = HistogramSite::Enumeration("Net.HadConnectionType3", kConnectionTypeCount);
const HistogramSite kConnectionsByType = HistogramSite::Enumeration("Net.ConnectionTypeCount3", kConnectionTypeCount);
const HistogramSite kPreconnectUtilization = HistogramSite::Enumeration("Net.PreconnectUtilization2", 9);

struct SeenConnectionTypes : dulm::NSObject {
    std::array<std::atomic<bool>, kConnectionTypeCount> seen{};
};

}  // namespace

void RecordConnectionTypeHistograms(int type) {
    if (type < 0 || type >= kConnectionTypeCount) return;
    // The exchange returns the old value, so just the first caller for a type sees false, even
    // among threads.
    if (!dulm::shared<SeenConnectionTypes>().seen[size_t(type)].exchange(true)) kHadConnectionType.Add(type);
    kConnectionsByType.Add(type);
}

void SocketUseHistory::Reset() {
    Record();
    was_ever_connected_ = false;
    has_carried_data_ = false;
}

// The base is 0 for never connected, 1 for connected, 2 for carried data. The second kind adds 3
// and wins if both are marked; the first adds 6, so with data it gives 8, the highest of the 9
// values.
void SocketUseHistory::Record() const {
    int sample = has_carried_data_ ? 2 : int(was_ever_connected_);
    if (is_second_kind_)
        sample += 3;
    else if (is_first_kind_)
        sample += 6;
    kPreconnectUtilization.Add(sample);
}

}  // namespace net
