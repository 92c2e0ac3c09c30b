// Histograms as bar graphs:
//
//     Histogram: Name recorded 3 samples, average = 3.7 (flags = 0x1)
//     0  ...
//     3  ------------------------------------------------------------------------O (2 = 66.7%) {0.0%}
#include <algorithm>

#include "net/runtime/metrics/histogram.h"
#include "platform/base/format.h"

namespace net {

constexpr int kHistogramBarColumns = 72;
constexpr double kWidestBucketInGraph = 5;  // or the wide buckets of an exponential histogram would have no bar at all

static std::string PaddedRangeText(std::string text, size_t width) {
    // The larger of the two widths, as resize would otherwise cut a longer text.
    text.resize(std::max(text.size(), width), ' ');
    return text;
}

// Scales a size to the highest one, with halves rounded up: 0.2 of the peak is 14.4 and gives 14
// dashes. Without a peak there are none. The result is always one column wider than
// kHistogramBarColumns, for the O.
static std::string BucketGraphText(double size, double peak) {
    const double share = peak > 0 ? std::clamp(size / peak, 0.0, 1.0) : 0;
    const auto dashes = size_t(kHistogramBarColumns * share + 0.5);
    return std::string(dashes, '-') + 'O' + std::string(kHistogramBarColumns - dashes, ' ');
}

// An empty histogram gives 0 here, where the division would have no meaning.
static double PercentOfSamples(int64_t count, int32_t total) { return total == 0 ? 0 : double(count) / (total / 100.0); }

static std::string BucketValueText(int32_t count, int32_t total) {
    return dulm::format(" (%d = %3.1f%%)", count, PercentOfSamples(count, total));
}

void Histogram::WriteHtml(std::string& output) const {
    output += "<PRE>";
    WriteTextImpl("<br>", output);
    output += "</PRE>";
}

std::string Histogram::HeaderText(int32_t total, std::string_view average) const {
    std::string text = dulm::format("Histogram: %s recorded %d samples%s", name_, total, average);
    // kHexRangesFlag is about drawing and is left out, so 0x8001 is shown as 0x1, and 0x8000 alone
    // shows no flags at all.
    if (const int32_t shown = flags_ & ~kHexRangesFlag) text += dulm::format(" (flags = 0x%x)", shown);
    return text;
}

std::string Histogram::NumericRangeText(int32_t value) const {
    // In hexadecimal a negative value appears as its unsigned bits, -1 as 0xffffffff, and 0 is
    // written without the prefix.
    return flags_ & kHexRangesFlag ? dulm::format("%#x", uint32_t(value)) : std::to_string(value);
}

double BucketedHistogram::BucketSize(int32_t count, size_t index) const {
    if (type_ == CUSTOM_HISTOGRAM) return 1;
    const double width = std::max(ranges_->range(index + 1) - ranges_->range(index), 1);  // a linear one may have too many buckets
    // The bar stands for samples per unit of width, so that a wide bucket doesn't look fuller than
    // a narrow one. In an exponential histogram one sample in the bucket from 16 to 29 gives 1 / 5
    // and not 1 / 13.
    return count / (type_ == HISTOGRAM ? std::min(width, kWidestBucketInGraph) : width);
}

std::string BucketedHistogram::BucketRangeText(size_t index) const {
    const auto described = descriptions_.find(ranges_->range(index));
    return described == descriptions_.end() ? NumericRangeText(ranges_->range(index)) : described->second;
}

void BucketedHistogram::WriteTextImpl(const char* line_end, std::string& output) const {
    // Total, peak and lines all come from this copy, so they agree even while samples are being
    // added.
    const auto samples = CopyVector();
    const int32_t total = samples->TotalCount();
    output += HeaderText(total, total == 0 ? "" : dulm::format(", average = %.1f", float(samples->sum()) / float(total))) + line_end;

    const size_t bucket_count = ranges_->bucket_count();
    // An index past the end doesn't count as empty. That ends the loop over empty buckets below
    // and lets it ask about i + 1 at the last bucket.
    const auto is_empty = [&](size_t i) { return i < bucket_count && samples->CountAtIndex(i) == 0; };
    double peak = 0;
    size_t longest_range_text = 0;
    for (size_t i = 0; i < bucket_count; ++i) {
        peak = std::max(peak, BucketSize(samples->CountAtIndex(i), i));
        // Empty buckets don't widen the column; a longer bound on one of their lines just sticks
        // out.
        if (!is_empty(i)) longest_range_text = std::max(longest_range_text, BucketRangeText(i).size());
    }

    int64_t past = 0;
    for (size_t i = 0; i < bucket_count; ++i) {
        if (is_empty(i) && !PrintEmptyBucket(i)) continue;
        output += PaddedRangeText(BucketRangeText(i), longest_range_text + 2);
        // Two or more empty buckets in a row become one line with the bound of the first. In the
        // loop i moves to the last of them, and the for statement then steps past it.
        if (is_empty(i) && is_empty(i + 1)) {
            while (is_empty(i + 1)) ++i;
            output += "... ";
        } else {
            const int32_t count = samples->CountAtIndex(i);
            output += BucketGraphText(BucketSize(count, i), peak) + BucketValueText(count, total);
            // The share of samples in the buckets before this one. The first bucket has none
            // before it and leaves the figure out.
            if (i > 0) output += dulm::format(" {%3.1f%%}", PercentOfSamples(past, total));
            past += count;
        }
        output += line_end;
    }
}

void SparseHistogram::WriteTextImpl(const char* line_end, std::string& output) const {
    const auto samples = CopySamples();
    const int32_t total = samples->TotalCount();
    output += HeaderText(total, "") + line_end;

    const auto buckets = samples->Buckets();
    // Starting from 0 leaves room for at least one digit when all values are negative.
    int32_t largest_value = 0, largest_count = 0;
    for (const SampleBucket& bucket : buckets) {
        largest_value = std::max(largest_value, bucket.minimum);
        largest_count = std::max(largest_count, bucket.count);
    }
    for (const SampleBucket& bucket : buckets) {
        // The width follows the largest value, not the longest text: beside 7 the column is 3
        // wide, and the sign of -1 takes one of the two spaces.
        output += PaddedRangeText(NumericRangeText(bucket.minimum), NumericRangeText(largest_value).size() + 2);
        // Each bucket is a single value, so counts are compared directly, without a width: 1
        // against a largest count of 3 gives 24 dashes.
        output += BucketGraphText(bucket.count, largest_count) + BucketValueText(bucket.count, total) + line_end;
    }
}

}  // namespace net
