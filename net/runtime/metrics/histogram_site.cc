/*
 * Records samples from fixed places in the program, each of which keeps its histogram at hand. A
 * site takes a number when it is built, and the number is its place in of_sites_ of whichever
 * recorder is current. So one static site can serve several processes in turn, and Add goes
 * through get_or_create_ just while that place is empty.
 */
#include "net/runtime/metrics/histogram_site.h"

#include "net/runtime/logging.h"
#include "net/runtime/metrics/statistics_recorder.h"

namespace net {

static size_t NextHistogramSiteNumber() {
    static std::atomic<size_t> sites = 0;  // of the program, whatever its processes
    return sites++;
}

HistogramSite::HistogramSite(std::function<Histogram*()> get_or_create)
    : get_or_create_(std::move(get_or_create)), number_(NextHistogramSiteNumber()) {
    // The number is used as an index into of_sites_ without another check. Numbers aren't given
    // back, so sites built again and again would use them up.
    Check(number_ < StatisticsRecorder::kMostSites, "every HistogramSite is static");
}

HistogramSite HistogramSite::Counts(const char* name, int32_t minimum, int32_t maximum, size_t bucket_count) {
    // Copies the pointer, not the text: the name must live as long as the site, as a string
    // literal does.
    return HistogramSite([=] { return GetOrCreateHistogram(name, minimum, maximum, bucket_count, kUsualHistogramFlags); });
}

HistogramSite HistogramSite::Times(const char* name, Duration minimum, Duration maximum, size_t bucket_count) {
    return HistogramSite([=] { return GetOrCreateTimeHistogram(name, minimum, maximum, bucket_count, kUsualHistogramFlags); });
}

HistogramSite HistogramSite::Linear(const char* name, int32_t minimum, int32_t maximum, size_t bucket_count) {
    return HistogramSite([=] { return GetOrCreateLinearHistogram(name, minimum, maximum, bucket_count, kUsualHistogramFlags); });
}

HistogramSite HistogramSite::Boolean(const char* name) {
    return HistogramSite([=] { return GetOrCreateBooleanHistogram(name, kUsualHistogramFlags); });
}

HistogramSite HistogramSite::Custom(const char* name, std::vector<int32_t> bounds) {
    return HistogramSite([name, bounds = std::move(bounds)] { return GetOrCreateCustomHistogram(name, bounds, kUsualHistogramFlags); });
}

HistogramSite HistogramSite::Sparse(const char* name) {
    return HistogramSite([=] { return GetOrCreateSparseHistogram(name, kUsualHistogramFlags); });
}

void HistogramSite::Add(int64_t sample) const {
    StatisticsRecorder* recorder = StatisticsRecorder::Current();
    if (!recorder) return;
    std::atomic<Histogram*>& found = recorder->of_sites_[number_];
    // Pairs with the release below, so a thread that sees the pointer also sees the histogram
    // fully built.
    Histogram* histogram = found.load(std::memory_order_acquire);
    if (!histogram) [[unlikely]] {
        // Threads may come here together; the recorder gives them all the same histogram, so
        // storing it twice changes nothing. Null leaves the place empty, and the next sample asks
        // again.
        histogram = get_or_create_();
        found.store(histogram, std::memory_order_release);
    }
    AddSampleToHistogram(histogram, sample);
}

}  // namespace net
