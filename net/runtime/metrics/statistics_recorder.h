#pragma once
#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "net/runtime/metrics/histogram.h"
#include "platform/base/object.h"

namespace net {

/// Owns the histograms of a process, one for each name. Until `Initialize`, histograms work but nobody can find them. May be used on
/// any thread. At the end of the process, and where verbose lines are written, it writes them all.
class StatisticsRecorder : public dulm::NSObject {
public:
    ~StatisticsRecorder() override;
    static void Initialize();
    static bool IsActive();
    static Histogram* LookUpHistogram(std::string_view name);  // or null
    /// Those whose names contain the query, in the order of the names.
    static std::vector<Histogram*> CollectMatching(std::string_view query);
    static void WriteText(std::string_view query, std::string& output);

    // For the factories:
    /// Null while the process ends, when destructors may still record, and on a thread that has none.
    static StatisticsRecorder* Current();
    /// The histogram that has the name from now on: this one, or the one that had it before.
    Histogram* RegisterOrDropDuplicate(std::unique_ptr<Histogram> histogram);
    std::shared_ptr<const BucketRanges> RegisterOrDropDuplicateRanges(BucketRanges ranges);

private:
    friend class HistogramSite;
    static constexpr size_t kMostSites = 2048;

    std::vector<Histogram*> Matching(std::string_view query);
    void WriteMatching(std::string_view query, std::string& output);

    std::atomic<bool> is_active_ = false;
    std::array<std::atomic<Histogram*>, kMostSites> of_sites_{};  // what each site has found in this process

    std::mutex mutex_;  // a leaf; guards what follows
    std::map<std::string, std::unique_ptr<Histogram>, std::less<>> histograms_;
    std::vector<std::unique_ptr<Histogram>> unregistered_;
    std::multimap<uint32_t, std::shared_ptr<const BucketRanges>> ranges_;  // by checksum
};

}  // namespace net
