/*
 * Decodes bodies that are sent as a difference to a shared dictionary, and finds a way out where
 * that can't be done. DecodeInto first collects the nine bytes that name the dictionary, then lets
 * SelectDictionary start the decoder. After that, DecodePending fills pending_output_ and
 * DrainPending hands it out in portions that fit the caller. Without a dictionary, Recover passes
 * the body through, puts a refresh page in its place or gives up. The destructor judges by the
 * last state_ what to report, and whether the host is blocked or may join the latency experiment.
 */
#include "net/url_request/filters/sdch_filter.h"

#include <atomic>

#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr size_t kServerHashSize = 8;  // a zero follows it
constexpr std::string_view kRefreshPage = R"(<head><META HTTP-EQUIV="Refresh" CONTENT="0"></head>)";

// Indexed by CorruptionCause, so the order must follow that enum, and the 8 in the two histograms
// below must match the number of names.
constexpr const char* kCorruptionCauseNames[] = {"NONE",           "404",           "NOT_200",      "OLD_UNENCODED",
                                                 "TENTATIVE_SDCH", "NO_DICTIONARY", "CORRUPT_SDCH", "ENCODING_LIE"};

static const HistogramSite kSdchCorruptionCached = HistogramSite::Enumeration("Sdch3.ResponseCorruptionDetection.Cached", 8);
static const HistogramSite kSdchCorruptionUncached = HistogramSite::Enumeration("Sdch3.ResponseCorruptionDetection.Uncached", 8);
static const HistogramSite kSdchUseBeforeDisabling = HistogramSite::Counts("Sdch3.FilterUseBeforeDisabling");
static const HistogramSite kSdchPartialBytesIn = HistogramSite::Counts("Sdch3.PartialBytesIn");
static const HistogramSite kSdchPartialDeltaIn = HistogramSite::Counts("Sdch3.PartialVcdiffIn");
static const HistogramSite kSdchPartialDeltaOut = HistogramSite::Counts("Sdch3.PartialVcdiffOut");
static const HistogramSite kSdchUnflushedBytesIn = HistogramSite::Counts("Sdch3.UnflushedBytesIn");
static const HistogramSite kSdchUnflushedBufferSize = HistogramSite::Counts("Sdch3.UnflushedBufferSize");
static const HistogramSite kSdchUnflushedDeltaIn = HistogramSite::Counts("Sdch3.UnflushedVcdiffIn");
static const HistogramSite kSdchUnflushedDeltaOut = HistogramSite::Counts("Sdch3.UnflushedVcdiffOut");
static const HistogramSite kSdchDecodeRatio = HistogramSite::Linear("Sdch3.Network_Decode_Ratio_a", 1, 101, 102);
static const HistogramSite kSdchBytesSaved = HistogramSite::Counts("Sdch3.NetworkBytesSavedByCompression");
static const HistogramSite kSdchDecodedOutput = HistogramSite::Counts("Sdch3.Network_Decode_Bytes_VcdiffOut_a");

SdchContentFilter::SdchContentFilter(ContentFilterType type, const ContentFilterContext& context, SdchDictionaryStore& store)
    : ContentFilter(type),
      context_(context),
      store_(store),
      request_url_(context.RequestURL()),
      mime_type_(context.MimeType()),
      is_tentative_(type == ContentFilterType::kSdchPossible) {}

ContentFilterStatus SdchContentFilter::DecodeInto(char* output, int& length) {
    using enum ContentFilterStatus;
    const int space = std::exchange(length, 0);
    if (space < 1) return kFailed;
    if (state_ == State::kWaitingForId) {
        const ContentFilterStatus status = SelectDictionary();
        if (status == kWantsInput) return kWantsInput;
        // A failed selection isn't the end: if Recover succeeds, it has set a new state and
        // pending output, and the loop goes on with those.
        if (status == kFailed && !Recover()) return kFailed;
    }
    while (length < space) {
        // Comes first in each round, to keep the bytes in order. If room is left after it,
        // pending_output_ is empty, which DecodePending counts on when it adds up the output.
        length += DrainPending(output + length, space - length);
        if (length == space) break;
        if (state_ == State::kPassingThrough) {
            int copied = space - length;
            const ContentFilterStatus status = CopyThrough(output + length, copied);
            length += copied;
            return status;
        }
        if (state_ == State::kRefreshSent) input_ = {};  // the page stands for all of it
        if (state_ == State::kFailed) return kFailed;
        if (!HasPendingInput()) return kWantsInput;
        if (!DecodePending()) return kFailed;
    }
    return kReady;
}

int SdchContentFilter::DrainPending(char* output, int space) {
    const size_t count = pending_output_.copy(output, size_t(space), pending_position_);
    // With 10000 bytes pending and room for 4096, three calls hand out 4096, 4096 and 1808. The
    // string is cleared after the last, which saves moving the rest forward each time.
    pending_position_ += count;
    if (pending_position_ == pending_output_.size()) {
        pending_output_.clear();
        pending_position_ = 0;
    }
    return int(count);
}

bool SdchContentFilter::DecodePending() {
    const std::string_view delta = std::exchange(input_, {});
    vcdiff::OutputString output(pending_output_);  // 64 MB at most: more than that the decoder refuses
    const bool is_good = decoder_->DecodePiece({reinterpret_cast<const uint8_t*>(delta.data()), delta.size()}, output);
    source_bytes_ += delta.size();
    output_bytes_ += pending_output_.size();
    if (is_good) return true;
    // Without a decoder the destructor doesn't also report the body as incomplete and block the
    // host.
    decoder_.reset();
    state_ = State::kFailed;
    ReportProblem(SdchProblem::DECODE_BODY_ERROR);
    return false;
}

// ---- The dictionary

ContentFilterStatus SdchContentFilter::SelectDictionary() {
    // Nine bytes are needed in all: if five came with the last piece, four at most are taken now.
    const std::string_view taken = input_.substr(0, kServerHashSize + 1 - dictionary_id_.size());
    dictionary_id_ += taken;
    input_.remove_prefix(taken.size());
    if (dictionary_id_.size() <= kServerHashSize) return ContentFilterStatus::kWantsInput;

    // The ninth byte has to be zero. A plain body beginning with Hello world has an r there and
    // counts as malformed.
    is_id_plausible_ = dictionary_id_.back() == '\0';
    SdchProblem problem = SdchProblem::DICTIONARY_HASH_MALFORMED;
    const SdchDictionaryEntry* const dictionary =
        is_id_plausible_ ? FindDictionary(dictionary_id_.substr(0, kServerHashSize), problem) : nullptr;
    // Not the same test as the one below: a dictionary that was not advertised is reported and
    // used all the same.
    if (problem != SdchProblem::OK) ReportProblem(problem);
    if (!dictionary) {
        state_ = State::kFailed;
        return ContentFilterStatus::kFailed;
    }
    decoder_ = std::make_unique<vcdiff::DeltaStreamDecoder>();
    decoder_->SetAllowVcdTarget(false);
    // The text belongs to the context's group or to fallback_dictionaries_, which is a member so
    // that the entry outlives this method.
    decoder_->StartDecoding({reinterpret_cast<const uint8_t*>(dictionary->text.data()), dictionary->text.size()});
    state_ = State::kDecoding;
    return ContentFilterStatus::kReady;
}

// Looks among the advertised dictionaries first, then in the store. If neither has it,
// is_id_plausible_ is set anew from the characters of the hash, and FindCause uses that to tell an
// unknown dictionary from a body that isn't encoded.
const SdchDictionaryEntry* SdchContentFilter::FindDictionary(const std::string& server_hash, SdchProblem& problem) {
    problem = SdchProblem::OK;
    const SdchDictionaryGroup* const advertised = context_.AdvertisedDictionaries();
    if (const SdchDictionaryEntry* const dictionary = advertised ? advertised->Find(server_hash) : nullptr) return dictionary;
    fallback_dictionaries_ = store_.DictionaryForServerHash(request_url_, server_hash, problem);
    if (fallback_dictionaries_) {
        problem = context_.WasCached() ? SdchProblem::UNADVERTISED_DICTIONARY_USED_CACHED : SdchProblem::UNADVERTISED_DICTIONARY_USED;
        return fallback_dictionaries_->Find(server_hash);
    }
    // isalnum has no defined result for a negative char, so the test for ASCII comes first.
    const auto is_of_base64 = [](char c) { return (IsAsciiText({&c, 1}) && isalnum(c)) || c == '-' || c == '_'; };
    is_id_plausible_ = std::all_of(server_hash.begin(), server_hash.end(), is_of_base64);
    problem = is_id_plausible_ ? SdchProblem::DICTIONARY_HASH_NOT_FOUND : SdchProblem::DICTIONARY_HASH_MALFORMED;
    return nullptr;
}

// ---- When there is none

SdchContentFilter::CorruptionCause SdchContentFilter::FindCause() const {
    // The first match wins, so the response code counts before the look of the id. A 200 from the
    // network with an implausible id, neither tentative nor with dictionaries advertised, ends as
    // kEncodingLie.
    if (context_.ResponseCode() == 404) return CorruptionCause::k404;
    if (context_.ResponseCode() != 200) return CorruptionCause::kNot200;
    if (context_.WasCached() && !is_id_plausible_) return CorruptionCause::kOldUnencoded;
    if (is_tentative_) return CorruptionCause::kTentative;
    if (is_id_plausible_) return CorruptionCause::kNoDictionary;
    return context_.AdvertisedDictionaries() ? CorruptionCause::kCorrupt : CorruptionCause::kEncodingLie;
}

// On true, state_ and pending_output_ are set for DecodeInto to go on with. On false, state_ is
// still kFailed from SelectDictionary.
bool SdchContentFilter::Recover() {
    const CorruptionCause cause = FindCause();
    const bool is_cached = context_.WasCached();
    (is_cached ? kSdchCorruptionCached : kSdchCorruptionUncached).Add(int(cause));
    context_.EventLog().LogEventWithParameters(NetLogEventType::SDCH_RESPONSE_CORRUPTION_DETECTION, [=](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("cause", kCorruptionCauseNames[int(cause)]);
        parameters.Set("cached", is_cached);
        return parameters;
    });

    if (cause == CorruptionCause::k404) {
        ReportProblem(SdchProblem::PASS_THROUGH_404_CODE);
    } else if (cause == CorruptionCause::kOldUnencoded) {
        ReportProblem(SdchProblem::PASS_THROUGH_OLD_CACHED);
    } else if (cause == CorruptionCause::kEncodingLie) {
        ReportProblem(SdchProblem::PASSING_THROUGH_NON_SDCH);
        // The body was labelled as SDCH although no dictionary was advertised, so
        // DictionariesForURL returns null for this host for a while.
        store_.BlockDomain(request_url_, SdchProblem::PASSING_THROUGH_NON_SDCH);
    } else {
        return SendRefreshPage();
    }
    state_ = State::kPassingThrough;
    pending_output_ = dictionary_id_;  // which was part of the body after all
    return true;
}

/// The page is asked for again, while the host is left in peace.
bool SdchContentFilter::SendRefreshPage() {
    const bool is_cached = context_.WasCached();
    // Searched for rather than compared, as a charset may follow. Other types can't carry the
    // page, so the host is blocked for good and the body fails.
    if (mime_type_.find("text/html") == mime_type_.npos) {
        const SdchProblem problem = is_cached ? SdchProblem::CACHED_META_REFRESH_UNSUPPORTED : SdchProblem::META_REFRESH_UNSUPPORTED;
        store_.BlockDomainPermanently(request_url_, problem);
        ReportProblem(problem);
        return false;
    }
    // After a first block the next call of DictionariesForURL returns null, which gives the reload
    // a chance of a plain body instead of the same failure again.
    if (!is_cached) store_.BlockDomain(request_url_, SdchProblem::META_REFRESH_RECOVERY);
    ReportProblem(is_cached ? SdchProblem::META_REFRESH_CACHED_RECOVERY : SdchProblem::META_REFRESH_RECOVERY);
    state_ = State::kRefreshSent;
    pending_output_ = kRefreshPage;
    return true;
}

// ---- The end

SdchContentFilter::~SdchContentFilter() {
    struct Counter : dulm::NSObject {
        std::atomic<int> ended = 0;
    };
    const int ended = ++dulm::shared<Counter>().ended;
    if (state_ == State::kRefreshSent) kSdchUseBeforeDisabling.Add(ended);
    // A decoder is left here only if a dictionary was found and no piece was bad, so what fails
    // now is a body that was cut off.
    if (decoder_ && !decoder_->FinishDecoding()) {
        // Set before ReportEnd, which would otherwise count this as a success.
        state_ = State::kFailed;
        ReportProblem(SdchProblem::INCOMPLETE_SDCH_CONTENT);
        store_.BlockDomain(request_url_, SdchProblem::INCOMPLETE_SDCH_CONTENT);
        kSdchPartialBytesIn.Add(context_.BytesReadCount());
        kSdchPartialDeltaIn.Add(int64_t(source_bytes_));
        kSdchPartialDeltaOut.Add(int64_t(output_bytes_));
    }
    if (!pending_output_.empty()) {
        ReportProblem(SdchProblem::UNFLUSHED_CONTENT);
        kSdchUnflushedBytesIn.Add(context_.BytesReadCount());
        kSdchUnflushedBufferSize.Add(int64_t(pending_output_.size()));
        kSdchUnflushedDeltaIn.Add(int64_t(source_bytes_));
        kSdchUnflushedDeltaOut.Add(int64_t(output_bytes_));
    }
    // Bodies from the cache stop here, so the ratio, the bytes saved and the latency experiment
    // reflect network responses.
    if (context_.WasCached())
        ReportProblem(SdchProblem::CACHE_DECODED);
    else
        ReportEnd();
}

void SdchContentFilter::ReportEnd() const {
    switch (state_) {
        case State::kWaitingForId:
            return ReportProblem(SdchProblem::PRIOR_TO_DICTIONARY);
        case State::kFailed:
            return ReportProblem(SdchProblem::DECODE_ERROR);
        case State::kRefreshSent:
            return;
        case State::kPassingThrough:
            return context_.RecordPacketStatistic(SdchPacketStatistic::kPassThrough);
        case State::kDecoding:
            break;
    }
    if (output_bytes_ > 0) {
        // A percentage: 2500 bytes read for 10000 put out gives 25. The check above keeps the
        // divisor from being 0.
        kSdchDecodeRatio.Add(context_.BytesReadCount() * 100 / int64_t(output_bytes_));
        // Converted before subtracting, so that a delta larger than its output gives a negative
        // number and doesn't wrap around.
        kSdchBytesSaved.Add(int64_t(output_bytes_) - int64_t(source_bytes_));
    }
    kSdchDecodedOutput.Add(int64_t(output_bytes_));
    context_.RecordPacketStatistic(SdchPacketStatistic::kDecode);
    store_.SetLatencyExperimentAllowed(request_url_, true);
    // Leaves out the ninth byte, as dictionaries are keyed by the hash alone.
    store_.DictionaryUsed(dictionary_id_.substr(0, kServerHashSize));
}

}  // namespace net
