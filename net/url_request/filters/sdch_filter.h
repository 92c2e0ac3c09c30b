#pragma once
#include "net/url_request/filters/content_filter.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/vcdiff/delta_stream_decoder.h"

namespace net {

/// Puts a body together from a dictionary and what is different. It begins with the dictionary's name. Where proxies or caches have mixed
/// things up, the body passes unchanged, or a page that loads itself again takes its place, and the host is left in peace for a while.
class SdchContentFilter : public ContentFilter {
public:
    SdchContentFilter(ContentFilterType type, const ContentFilterContext& context, SdchDictionaryStore& store);
    ~SdchContentFilter() override;

protected:
    ContentFilterStatus DecodeInto(char* output, int& length) override;

private:
    enum class State { kWaitingForId, kDecoding, kFailed, kRefreshSent, kPassingThrough };
    enum class CorruptionCause { k404 = 1, kNot200, kOldUnencoded, kTentative, kNoDictionary, kCorrupt, kEncodingLie };

    ContentFilterStatus SelectDictionary();
    const SdchDictionaryEntry* FindDictionary(const std::string& server_hash, SdchProblem& problem);
    CorruptionCause FindCause() const;
    bool Recover();
    bool SendRefreshPage();
    bool DecodePending();
    int DrainPending(char* output, int space);
    void ReportProblem(SdchProblem problem) const { ReportSdchProblem(context_, problem); }
    void ReportEnd() const;

    const ContentFilterContext& context_;
    SdchDictionaryStore& store_;
    const QURL request_url_;
    const std::string mime_type_;
    const bool is_tentative_;
    State state_ = State::kWaitingForId;
    std::string dictionary_id_;
    bool is_id_plausible_ = false;
    std::unique_ptr<SdchDictionaryGroup> fallback_dictionaries_;  // not named by the request; keeps the one in use
    std::unique_ptr<vcdiff::DeltaStreamDecoder> decoder_;
    std::string pending_output_;
    size_t pending_position_ = 0;
    size_t source_bytes_ = 0, output_bytes_ = 0;
};

}  // namespace net
