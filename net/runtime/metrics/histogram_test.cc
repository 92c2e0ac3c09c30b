/*
 * Tests histograms from their bounds and factories to their text, description and pickles, and
 * then the sites. Most tests use the fixture, which starts a simulated world and a
 * StatisticsRecorder for each test, so names such as "x" or "l" can be used again. The tests of
 * sites and of the output at the end make their worlds themselves, because they look at what
 * happens before, between and after them.
 */
#include <gtest/gtest.h>

#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using Entries = std::vector<int32_t>;

struct Histograms : testing::Test {
    dulm::SimulatedWorld world;
    // The member world is built before this body runs, so there is a process for the recorder to
    // belong to.
    Histograms() { StatisticsRecorder::Initialize(); }
};

// Throws std::bad_cast for a sparse histogram, which has no ranges.
const BucketRanges& RangesOf(Histogram* histogram) { return dynamic_cast<BucketedHistogram&>(*histogram).ranges(); }

// Adds straight to the histogram, which must not be null here.
std::string TextOf(Histogram* histogram, const Entries& samples) {
    for (const int32_t sample : samples) histogram->Add(sample);
    std::string text;
    histogram->WriteText(text);
    return text;
}

// A bar takes 73 columns whatever its length: the dashes, the O, and spaces up to the full width.
std::string Bar(size_t dashes) { return std::string(dashes, '-') + "O" + std::string(72 - dashes, ' '); }

TEST_F(Histograms, HaveTheBoundsOfTheirKind) {
    EXPECT_EQ(RangesOf(GetOrCreateHistogram("e", 1, 100, 10, 1)).entries(), (Entries{0, 1, 2, 3, 5, 9, 16, 29, 54, 100, INT32_MAX}));
    // Four steps of 24.75 lead from 1 to 100: 25.75, 50.5 and 75.25 are rounded to 26, 51 and 75.
    EXPECT_EQ(RangesOf(GetOrCreateLinearHistogram("l", 1, 100, 6, 1)).entries(), (Entries{0, 1, 26, 51, 75, 100, INT32_MAX}));
    Histogram* custom = GetOrCreateCustomHistogram("c", CustomRangesFromArray({10, 3}), 1);
    EXPECT_EQ(RangesOf(custom).entries(), (Entries{0, 3, 4, 10, 11, INT32_MAX}));
    EXPECT_TRUE(custom->MatchesArguments(3, 11, 5));
    Histogram* boolean = GetOrCreateBooleanHistogram("b", 1);
    EXPECT_EQ(RangesOf(boolean).checksum(), 0x3eb2a456u);
    // Compares addresses: equal bounds are one shared object, even across types.
    EXPECT_EQ(&RangesOf(boolean), &RangesOf(GetOrCreateLinearHistogram("the same bounds", 1, 2, 3, 1)));
}

TEST_F(Histograms, KeepANameForOneSetOfArguments) {
    Histogram* first = GetOrCreateLinearHistogram("x", 1, 10, 11, 1);
    // The minimum 0 is raised to 1 and so matches.
    EXPECT_EQ(GetOrCreateLinearHistogram("x", 0, 10, 11, 1), first);
    // The boolean factory doesn't compare arguments and returns the linear histogram.
    EXPECT_EQ(GetOrCreateBooleanHistogram("x", 1), first);
    EXPECT_EQ(GetOrCreateLinearHistogram("x", 1, 10, 5, 1), nullptr);

    // Counts asks for 1 to 1000000 in 50 buckets, which "x" doesn't have, so the 4 is dropped.
    // Enumeration asks for 1 to 10 in 11 buckets, which it has.
    static const HistogramSite other = HistogramSite::Counts("x"), same = HistogramSite::Enumeration("x", 10);
    other.Add(4);
    for (const int64_t sample : {int64_t(-5), int64_t(3), int64_t(INT32_MAX), int64_t(1) << 32}) same.Add(sample);
    // The -5 went to bucket 0, and both INT32_MAX and 2^32 went to the last one, which begins at
    // 10.
    EXPECT_EQ(RecordedSamples("x"), (CountsByBucket{{0, 1}, {3, 1}, {10, 2}}));
}

TEST_F(Histograms, AreDrawnAsBars) {
    // The average is 11 / 3. Bucket 4 is empty but stands alone between two filled ones, so it
    // gets a line of its own; longer empty runs shrink to one line with dots.
    EXPECT_EQ(TextOf(GetOrCreateLinearHistogram("l", 1, 10, 11, 1), {3, 3, 5}),
              "Histogram: l recorded 3 samples, average = 3.7 (flags = 0x1)\n0  ... \n3  " + Bar(72) + " (2 = 66.7%) {0.0%}\n4  " + Bar(0) +
                  " (0 = 0.0%) {66.7%}\n5  " + Bar(36) + " (1 = 33.3%) {66.7%}\n6  ... \n");
    EXPECT_EQ(TextOf(GetOrCreateHistogram("none", 1, 100, 10, 0), {}), "Histogram: none recorded 0 samples\n0 ... \n");
    // The sample 20 falls into the bucket from 16 to 29. Its width of 13 counts as 5, so its size
    // is 1 / 5 of the peak, and 72 * 0.2 = 14.4 gives 14 dashes. The flag for hexadecimal bounds
    // isn't shown among the flags.
    EXPECT_EQ(TextOf(GetOrCreateHistogram("hex", 1, 100, 10, 0x8001), {0, 20}),
              "Histogram: hex recorded 2 samples, average = 10.0 (flags = 0x1)\n0     " + Bar(72) + " (1 = 50.0%)\n0x1   ... \n0x10  " +
                  Bar(14) + " (1 = 50.0%) {50.0%}\n0x1d  ... \n");
    // Empty buckets that have a description are left out altogether, here "no" and "other".
    EXPECT_EQ(TextOf(GetOrCreateLinearHistogram("named", 1, 2, 3, 0, {{0, "no"}, {1, "yes"}, {2, "other"}}), {1}),
              "Histogram: named recorded 1 samples, average = 1.0\nyes  " + Bar(72) + " (1 = 100.0%) {0.0%}\n");
    EXPECT_EQ(TextOf(GetOrCreateSparseHistogram("s", 0), {7, -1, 7, 7}),
              "Histogram: s recorded 4 samples\n-1 " + Bar(24) + " (1 = 25.0%)\n7  " + Bar(72) + " (3 = 75.0%)\n");

    std::string html, all;
    StatisticsRecorder::LookUpHistogram("none")->WriteHtml(html);
    EXPECT_EQ(html, "<PRE>Histogram: none recorded 0 samples<br>0 ... <br></PRE>");
    // Of the names in this test, "none" alone contains "one".
    StatisticsRecorder::WriteText("one", all);
    EXPECT_EQ(all, "Collections of histograms for one\nHistogram: none recorded 0 samples\n0 ... \n\n");
}

TEST(StatisticsRecorder, WritesAllAtTheEndUnderVerboseLogging) {
    static std::string written;
    SetLogListener([](const std::string& text) { written += text; });
    // The first pass must write nothing and the second must write once, when its world ends. The
    // check inside the loop shows both that nothing comes out early and that the first pass left
    // nothing behind.
    for (const int severity : {int(kLogInfo), -1}) {
        minimum_log_severity = severity;
        dulm::SimulatedWorld world;
        StatisticsRecorder::Initialize();
        GetOrCreateSparseHistogram("s", 0)->Add(7);
        EXPECT_EQ(written, "");
    }
    // Severity and listener are global and have to be put back for the tests that follow.
    minimum_log_severity = kLogInfo;
    SetLogListener(nullptr);
    EXPECT_EQ(written, "Collections of all histograms\nHistogram: s recorded 1 samples\n7  " + Bar(72) + " (1 = 100.0%)\n\n");
}

TEST_F(Histograms, DescribeThemselves) {
    Histogram* histogram = GetOrCreateCustomHistogram("c", {5}, 1);
    // Called for adding the samples; the text isn't needed.
    TextOf(histogram, {1, 9});
    DictValue description;
    histogram->DescribeParameters(description);
    int32_t count = 0;
    int64_t sum = 0;
    ArrayValue buckets;
    histogram->DescribeBuckets(count, sum, buckets);
    description.Set("z", buckets);
    std::string json;
    WriteValueAsJSON(description, json);
    EXPECT_EQ(json,
              R"({"bucket_count":2,"max":5,"min":5,"type":"CUSTOM_HISTOGRAM","z":[{"count":1,"high":5,"low":0},{"count":1,"low":5}]})");
    EXPECT_EQ(sum, 10);
}

TEST_F(Histograms, NoticeCountsThatDisagree) {
    Histogram* histogram = GetOrCreateBooleanHistogram("b", 1);
    // The claims add up in the one histogram while its buckets stay empty: 5 is tolerated, 5 + 1 =
    // 6 is too high, and 6 - 12 = -6 is too low.
    for (const auto& [claimed, found] : {std::pair(5, 0), std::pair(1, int(kCountHighError)), std::pair(-12, int(kCountLowError))}) {
        Pickle pickle;
        // The pickle holds a sum and a count, with no buckets behind them.
        pickle.WriteInt64(0);
        pickle.WriteInt(claimed);
        PickleReader reader(pickle);
        histogram->AddSamplesFromPickle(reader);
        EXPECT_EQ(histogram->CheckConsistency(*histogram->CopySamples()), found);
    }
    EXPECT_EQ(RecordedSamples("Histogram.InconsistentCountLow"), (CountsByBucket{{5, 1}}));  // 5 and 6 share a bucket
}

TEST(SampleCounts, TravelInPickles) {
    const auto ranges = std::make_shared<const BucketRanges>(BucketRanges::FromList({1, 2}));
    SampleVector sent(ranges), received(ranges), other(std::make_shared<const BucketRanges>(BucketRanges::FromList({5})));
    sent.Accumulate(1, 3);
    // Brings the sum to 100000 * 100000 + 3, which doesn't fit into 32 bits.
    sent.Accumulate(100000, 100000);
    Pickle pickle;
    sent.Serialize(pickle);
    pickle.WriteInt(7);  // a bucket that was cut short
    PickleReader for_same(pickle), for_other(pickle), for_sparse(pickle);
    EXPECT_TRUE(received.AddFromPickle(for_same));
    EXPECT_EQ(received.Buckets(), sent.Buckets());
    EXPECT_EQ(received.sum(), 10000000003);
    // The same pickle is refused where the bounds are different, and by the sparse map on the next
    // line.
    EXPECT_FALSE(other.AddFromPickle(for_other));
    EXPECT_FALSE(SampleCountMap().AddFromPickle(for_sparse));
    // Source and target are the same object here, and all of it must still come to zero.
    received.Subtract(received);
    EXPECT_TRUE(received.Buckets().empty() && received.sum() == 0 && received.redundant_count() == 0);

    SampleCountMap extremes, copy;
    // Both ends of the 32-bit range have to survive the trip.
    extremes.Accumulate(INT32_MIN, 1);
    extremes.Accumulate(INT32_MAX, 2);
    Pickle of_extremes;
    extremes.Serialize(of_extremes);
    PickleReader reader(of_extremes);
    EXPECT_TRUE(copy.AddFromPickle(reader));
    EXPECT_EQ(copy.Buckets(), extremes.Buckets());
}

const HistogramSite kSite = HistogramSite::Boolean("site");

TEST(HistogramSite, RecordsIntoTheRunningProcess) {
    struct RecordsAtItsEnd : dulm::NSObject {
        // Records while the process is ending, when the sample may find no recorder.
        ~RecordsAtItsEnd() override { kSite.Add(true); }
    };
    kSite.Add(true);  // there is none
    for (const bool is_initialized : {false, true, true}) {
        dulm::SimulatedWorld world;
        dulm::shared<RecordsAtItsEnd>();
        if (is_initialized) StatisticsRecorder::Initialize();
        kSite.Add(true);
        // One site serves three processes in turn. Without a recorder its sample is lost, and the
        // third process counts from zero again, not on from the second.
        EXPECT_EQ(RecordedSamples("site"), is_initialized ? (CountsByBucket{{1, 1}}) : CountsByBucket());
    }
}

TEST(HistogramSite, LosesNothingWhenThreadsRaceForIt) {
    dulm::RealWorld world;
    StatisticsRecorder::Initialize();
    {
        // The inner block ends the threads before the counts are read.
        Thread threads[] = {Thread("a"), Thread("b"), Thread("c"), Thread("d")};
        for (Thread& thread : threads) {
            thread.Start();
            thread.task_runner()->PostTask([] {
                // Four threads try to make the same 500 names. Had one of them added to a
                // duplicate that was then dropped, a count below 4 would show it.
                for (int i = 0; i < 500; ++i) AddSampleToHistogram(GetOrCreateBooleanHistogram("raced" + std::to_string(i), 1), true);
                for (int i = 0; i < 50000; ++i) kSite.Add(true);
            });
        }
    }
    // Four threads with 50000 samples each.
    EXPECT_EQ(RecordedSamples("site"), (CountsByBucket{{1, 200000}}));
    for (int i = 0; i < 500; ++i) ASSERT_EQ(RecordedSamples("raced" + std::to_string(i)), (CountsByBucket{{1, 4}}));
}

}  // namespace
}  // namespace net
