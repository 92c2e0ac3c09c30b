/*
 * Makes histograms by name, takes samples into them and gives out copies to check, pickle or
 * describe. The factories all go through LookUpOrMakeHistogram, which asks the current
 * StatisticsRecorder for the name, and otherwise builds a histogram and hands it over for
 * registration. A bucketed histogram adds to samples_ without a lock, the sparse one holds mutex_.
 * Whoever reads samples works on a copy, as other threads may go on adding meanwhile.
 */
#include "net/runtime/metrics/histogram.h"

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/metrics/statistics_recorder.h"

namespace net {

constexpr size_t kMostHistogramBuckets = 16383;
constexpr int64_t kToleratedCountMismatch = 5;  // a copy is taken while other threads go on adding

// These get the size of each mismatch that CheckConsistency finds, also of one small enough to be
// tolerated.
const HistogramSite kInconsistentCountHigh = HistogramSite::Counts("Histogram.InconsistentCountHigh");
const HistogramSite kInconsistentCountLow = HistogramSite::Counts("Histogram.InconsistentCountLow");

const char* HistogramTypeName(HistogramType type) {
    // In the order of HistogramType, whose value is the index. A type added there needs its name
    // at the same place here.
    static constexpr const char* names[] = {"HISTOGRAM", "LINEAR_HISTOGRAM", "BOOLEAN_HISTOGRAM", "CUSTOM_HISTOGRAM", "SPARSE_HISTOGRAM"};
    return size_t(type) < std::size(names) ? names[type] : "UNKNOWN";
}

void Histogram::PickleInfo(Pickle& pickle) const {
    pickle.WriteString(name_);
    pickle.WriteInt(flags_);
}

// ---- BucketedHistogram ----

BucketedHistogram::BucketedHistogram(std::string name, HistogramType type, int32_t minimum, int32_t maximum,
                                     std::shared_ptr<const BucketRanges> ranges, Descriptions descriptions)
    : Histogram(std::move(name)),
      type_(type),
      declared_minimum_(minimum),
      declared_maximum_(maximum),
      ranges_(std::move(ranges)),
      descriptions_(std::move(descriptions)),
      samples_(ranges_) {}

// Compares with what was stored, so a caller has to limit its arguments first, the way
// GetOrCreateSpacedHistogram does. The bucket count is that of the bounds: {0, 3, 4, 10, 11,
// INT32_MAX} are six entries and five buckets.
bool BucketedHistogram::MatchesArguments(int32_t minimum, int32_t maximum, size_t bucket_count) const {
    return minimum == declared_minimum_ && maximum == declared_maximum_ && bucket_count == ranges_->bucket_count();
}

// A negative sample counts as 0. The upper limit is one below kLargestSample because that is where
// the last bucket ends, and an end doesn't belong to its bucket. The sum takes the limited value
// too.
void BucketedHistogram::Add(int32_t sample) { samples_.Accumulate(std::clamp(sample, 0, kLargestSample - 1), 1); }

// Keeps the type SampleVector, which WriteTextImpl needs to read counts by index; CopySamples
// gives out the same copy as plain SampleCounts.
std::unique_ptr<SampleVector> BucketedHistogram::CopyVector() const {
    auto copy = std::make_unique<SampleVector>(ranges_);
    copy->Add(samples_);
    return copy;
}

int BucketedHistogram::CheckConsistency(const SampleCounts& samples) const {
    int found = 0;
    const auto& entries = ranges_->entries();
    // Bounds must rise strictly: greater_equal also finds two equal neighbours, between which a
    // bucket would hold nothing.
    if (std::adjacent_find(entries.begin(), entries.end(), std::greater_equal()) != entries.end()) found |= kBucketOrderError;
    if (!ranges_->HasValidChecksum()) found |= kRangeChecksumError;

    // Compares the separately kept count with the sum over the buckets, in 64 bits so that the
    // difference can't overflow. With 5 against 0 the surplus of 5 is recorded but tolerated; with
    // 6 kCountHighError is set as well.
    const int64_t surplus = int64_t(samples.redundant_count()) - samples.TotalCount();
    if (surplus > 0) kInconsistentCountHigh.Add(surplus);
    if (surplus < 0) kInconsistentCountLow.Add(-surplus);
    if (surplus > kToleratedCountMismatch) found |= kCountHighError;
    if (surplus < -kToleratedCountMismatch) found |= kCountLowError;
    return found;
}

// The order of the fields is the format, so a reader must take them in the same order, those of
// the base class first.
void BucketedHistogram::PickleInfo(Pickle& pickle) const {
    Histogram::PickleInfo(pickle);
    pickle.WriteInt(declared_minimum_);
    pickle.WriteInt(declared_maximum_);
    pickle.WriteUInt64(ranges_->bucket_count());
    pickle.WriteUInt32(ranges_->checksum());
    if (type_ != CUSTOM_HISTOGRAM) return;
    // Leaves out the first entry, 0, and the last, the end of the last bucket, as both are the
    // same for any list. Of {0, 3, 4, 10, 11, INT32_MAX} it writes 3, 4, 10 and 11.
    for (size_t i = 1; i < ranges_->bucket_count(); ++i) pickle.WriteInt(ranges_->range(i));
}

void BucketedHistogram::DescribeParameters(DictValue& parameters) const {
    parameters.Set("type", HistogramTypeName(type_));
    parameters.Set("min", declared_minimum_);
    parameters.Set("max", declared_maximum_);
    parameters.Set("bucket_count", int32_t(ranges_->bucket_count()));
}

void BucketedHistogram::DescribeBuckets(int32_t& count, int64_t& sum, ArrayValue& buckets) const {
    // One copy serves all three results, so count, sum and buckets are taken from the same
    // samples.
    const auto samples = CopySamples();
    count = samples->TotalCount();
    sum = samples->sum();
    buckets.clear();
    for (const SampleBucket& bucket : samples->Buckets()) {
        DictValue described;
        described.Set("low", bucket.minimum);
        // The last bucket is open upwards and gets no "high". With the one bound 5, the buckets
        // are described as low 0, high 5 and as low 5 alone.
        if (bucket.maximum != kLargestSample) described.Set("high", int32_t(bucket.maximum));
        described.Set("count", bucket.count);
        buckets.emplace_back(std::move(described));
    }
}

// ---- SparseHistogram ----

void SparseHistogram::Add(int32_t sample) {
    // The sample isn't limited as in a bucketed histogram: negative ones keep their own value.
    std::lock_guard guard(mutex_);
    samples_.Accumulate(sample, 1);
}

void SparseHistogram::AddSamples(const SampleCounts& samples) {
    std::lock_guard guard(mutex_);
    samples_.Add(samples);
}

bool SparseHistogram::AddSamplesFromPickle(PickleReader& reader) {
    // Held for the whole pickle, so no other sample gets in between its buckets.
    std::lock_guard guard(mutex_);
    return samples_.AddFromPickle(reader);
}

std::unique_ptr<SampleCounts> SparseHistogram::CopySamples() const {
    auto copy = std::make_unique<SampleCountMap>();
    // The caller reads the copy without the lock; it is needed just while samples_ is being read
    // here.
    std::lock_guard guard(mutex_);
    copy->Add(samples_);
    return copy;
}

// ---- Factories ----

static int32_t NearestSample(int64_t value) { return int32_t(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

/// Two threads may both make one; both then get the one that was registered first.
template <class Make>
static Histogram* LookUpOrMakeHistogram(std::string_view name, int32_t flags, Make make) {
    // Without a recorder there is nobody to own a histogram, so callers must be ready for null.
    StatisticsRecorder* recorder = StatisticsRecorder::Current();
    if (!recorder) return nullptr;
    // What is found comes back as it is: its type isn't compared and the flags asked for aren't
    // added to it. Callers that care about the arguments compare them afterwards.
    if (Histogram* found = StatisticsRecorder::LookUpHistogram(name)) return found;
    std::unique_ptr<Histogram> made = make(*recorder);
    // Before the registration, after which other threads can find the histogram.
    made->AddFlags(flags);
    return recorder->RegisterOrDropDuplicate(std::move(made));
}

static Histogram* GetOrCreateSpacedHistogram(std::string_view name, HistogramType type, int32_t minimum, int32_t maximum,
                                             size_t bucket_count, int32_t flags, const BucketedHistogram::Descriptions& descriptions) {
    // Limits the arguments before the lookup, so that the same values are stored at the first call
    // and compared at later ones: a minimum of 0 matches a histogram made with 1. The bucket below
    // the minimum is kept for samples that are too small.
    minimum = std::max(minimum, 1);
    maximum = std::min(maximum, kLargestSample - 1);
    bucket_count = std::min(bucket_count, kMostHistogramBuckets);
    Histogram* histogram = LookUpOrMakeHistogram(name, flags, [&](StatisticsRecorder& recorder) {
        const auto space = type == HISTOGRAM ? BucketRanges::Exponential : BucketRanges::Linear;
        // Gives back equal bounds that were registered earlier, if there are some, so histograms
        // with the same bounds share one object.
        auto ranges = recorder.RegisterOrDropDuplicateRanges(space(minimum, maximum, bucket_count));
        return std::make_unique<BucketedHistogram>(std::string(name), type, minimum, maximum, std::move(ranges), descriptions);
    });
    // Also null when the name belongs to a sparse histogram, whose MatchesArguments is always
    // false.
    return histogram && histogram->MatchesArguments(minimum, maximum, bucket_count) ? histogram : nullptr;
}

// Doesn't compare arguments: whatever histogram has the name is returned. A new one declares its
// first and last listed bound as minimum and maximum, so {3, 4, 10, 11} gives 3 and 11, and {5}
// gives 5 for both.
static Histogram* GetOrCreateListedHistogram(std::string_view name, HistogramType type, const std::vector<int32_t>& bounds, int32_t flags) {
    return LookUpOrMakeHistogram(name, flags, [&](StatisticsRecorder& recorder) {
        const auto ranges = recorder.RegisterOrDropDuplicateRanges(BucketRanges::FromList(bounds));
        return std::make_unique<BucketedHistogram>(std::string(name), type, ranges->range(1), ranges->range(ranges->bucket_count() - 1),
                                                   ranges);
    });
}

Histogram* GetOrCreateHistogram(std::string_view name, int32_t minimum, int32_t maximum, size_t bucket_count, int32_t flags) {
    return GetOrCreateSpacedHistogram(name, HISTOGRAM, minimum, maximum, bucket_count, flags, {});
}

// Samples are whole milliseconds, and limits beyond 32 bits become the nearest that fits.
Histogram* GetOrCreateTimeHistogram(std::string_view name, Duration minimum, Duration maximum, size_t bucket_count, int32_t flags) {
    return GetOrCreateHistogram(name, NearestSample(minimum.InMilliseconds()), NearestSample(maximum.InMilliseconds()), bucket_count,
                                flags);
}

Histogram* GetOrCreateLinearHistogram(std::string_view name, int32_t minimum, int32_t maximum, size_t bucket_count, int32_t flags,
                                      const BucketedHistogram::Descriptions& descriptions) {
    return GetOrCreateSpacedHistogram(name, LINEAR_HISTOGRAM, minimum, maximum, bucket_count, flags, descriptions);
}

Histogram* GetOrCreateBooleanHistogram(std::string_view name, int32_t flags) {
    // Two bounds make three buckets: 0, 1, and one for all from 2 up.
    return GetOrCreateListedHistogram(name, BOOLEAN_HISTOGRAM, {1, 2}, flags);
}

// A bound of 0 is allowed beside a positive one: {0, 5} passes, {0} doesn't. The order doesn't
// matter. An empty list has to be turned away first, as there would be no least element to read.
static bool ValidateCustomRanges(const std::vector<int32_t>& bounds) {
    if (bounds.empty()) return false;
    const auto [least, largest] = std::minmax_element(bounds.begin(), bounds.end());
    return *least >= 0 && *largest > 0 && *largest < kLargestSample;
}

Histogram* GetOrCreateCustomHistogram(std::string_view name, const std::vector<int32_t>& bounds, int32_t flags) {
    // Comes before the lookup, so the bounds have to be valid even if the name already has a
    // histogram.
    Check(ValidateCustomRanges(bounds), "ValidateCustomRanges(custom_ranges)");
    return GetOrCreateListedHistogram(name, CUSTOM_HISTOGRAM, bounds, flags);
}

Histogram* GetOrCreateSparseHistogram(std::string_view name, int32_t flags) {
    return LookUpOrMakeHistogram(name, flags, [&](StatisticsRecorder&) { return std::make_unique<SparseHistogram>(std::string(name)); });
}

std::vector<int32_t> CustomRangesFromArray(const std::vector<int32_t>& values) {
    std::vector<int32_t> bounds;
    for (const int32_t value : values) {
        bounds.push_back(value);
        // The bound after the value closes its bucket: 3 and 10 give 3, 4, 10, 11, with the gap
        // from 4 to 10 as a bucket of its own. The sum is made in 64 bits because INT32_MAX + 1
        // would overflow.
        bounds.push_back(NearestSample(int64_t(value) + 1));
    }
    return bounds;
}

// Null is what the factories return when they have no histogram to give, so their result can be
// passed straight in.
void AddSampleToHistogram(Histogram* histogram, int64_t sample) {
    if (histogram) histogram->Add(NearestSample(sample));
}

}  // namespace net
