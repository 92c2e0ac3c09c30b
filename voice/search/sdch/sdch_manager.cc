/*
 * Adds the SDCH headers to requests, decodes the bodies that come back, and stops offering after
 * repeated failures. `decompressData` removes gzip first and runs the stream decoder only if the
 * response names SDCH. A body that fails goes into a log of dates, from which
 * `updateSdchEnabledStatus` derives the switch that the headers depend on. The dates belong to the
 * serial queue; the switch is atomic and is read without it.
 */
#include "voice/search/sdch/sdch_manager.h"

#include <algorithm>

#include "analytics/gateway/analytics.h"
#include "foundation/categories/text_additions.h"
#include "foundation/data/compression.h"
#include "foundation/web/url_manipulation.h"
#include "voice/search/sdch/dictionary_manager.h"
#include "voice/search/sdch/stream_decoder.h"

namespace dulm {

constexpr Duration sdchFailureWindow = 43200s;
constexpr int mostGzipLayers = 5;

// Unchanged bytes mean that nothing was left to undo. A body with four layers ends that way in the
// fifth pass; one with five or more uses up the loop and is reported, and what has been reached by
// then is returned.
static Data withoutGzipLayers(Data data) {
    for (int layer = 0; layer < mostGzipLayers; ++layer) {
        Data inflated = JEUSdchManager::gunzipDataIfNecessary(data);
        if (inflated.bytes() == data.bytes()) return data;
        data = std::move(inflated);
    }
    JEUAnalytics::couldNotGunzipResults();
    return data;
}

JEUSdchManager::JEUSdchManager()
    : failureLog_(*this, pathAppending(NSFileManager::defaultManager().libraryFolder(), "failurelog"),
                  {.takeIn = [this](const Value& logged) { return takeInFailures(logged); },
                   .content = [this]() -> Value { return Array(sdchFailureTimestampList_.begin(), sdchFailureTimestampList_.end()); },
                   .queue = dispatchQueue_}) {}

void JEUSdchManager::didMake() {
    dispatchQueue_->sync([this] {
        failureLog_.read();
        // The switch starts as off, so this call is what turns it on when no failures were logged.
        updateSdchEnabledStatus();
    });
}

bool JEUSdchManager::takeInFailures(const Value& logged) {
    if (!logged.getIf<Array>()) return false;
    // Entries that aren't dates are skipped.
    for (const Value& failure : *logged.getIf<Array>())
        if (const auto* date = failure.getIf<Date>()) sdchFailureTimestampList_.push_back(*date);
    std::sort(sdchFailureTimestampList_.begin(), sdchFailureTimestampList_.end());
    updateSdchEnabledStatus();
    return true;
}

Dictionary JEUSdchManager::additionalHeadersForRequestURL(const NSURL& url) const {
    if (!sdchEnabled_) return {};
    Dictionary headers{{"Accept-Encoding", "gzip,sdch"}};
    const auto names = JEUSdchDictionaryManager::sharedSdchDictManager().namesOfAvailableDictionariesForHost(std::string(url.host()));
    if (!names.empty()) headers["Avail-Dictionary"] = join(names, ",");
    return headers;
}

// Decoding

std::optional<Data> JEUSdchManager::decompressData(Data data, const NSHTTPURLResponse& response) {
    // The fetches only begin here and can't help this body, but they go ahead even if decoding it
    // fails.
    JEUSdchDictionaryManager::sharedSdchDictManager().fetchDictionariesForHTTPResponse(response);
    data = withoutGzipLayers(std::move(data));
    const auto encodings =
        componentsSeparatedByWhitespaceAndSeparator(response.allHeaderFields.value("Content-Encoding").value_or(""), ",");
    if (std::find(encodings.begin(), encodings.end(), "sdch") == encodings.end()) return data;

    const NSURL base = bxr_baseURL(response.URL);
    JEUSdchStreamDecoder decoder(base);
    const auto decoded = decoder.decodeData(data).valueOr(std::nullopt);
    // What was decoded counts only if the decoder confirms the end, so a body cut short yields
    // none rather than its beginning.
    if (decoder.finishDecoding()) return decoded;
    sdchDecompressionFailedForURL(base);
    return std::nullopt;
}

// Gzip is recognized by its first two bytes, not by a header. Data that can't be inflated is
// returned unchanged, which also ends the loop over the layers.
Data JEUSdchManager::gunzipDataIfNecessary(const Data& data) {
    if (data.size() <= 2 || !data.view().starts_with("\x1f\x8b")) return data;
    const Data inflated = bvk_dataByInflatingData(data).value_or(Data());
    return inflated.empty() ? data : inflated;
}

// Failures

void JEUSdchManager::sdchDecompressionFailedForURL(const NSURL& url) {
    dispatchQueue_->async(weakly(this, [this] {
        sdchFailureTimestampList_.push_back(Date::now());
        // The update drops the dates that have expired, so it comes before the saving.
        updateSdchEnabledStatus();
        failureLog_.saveChange();
    }));
    JEUAnalytics::couldNotParseSdchPayloadFromBaseURL(url);
}

void JEUSdchManager::clearSdchFailuresOutsideOfWindow() {
    std::erase_if(sdchFailureTimestampList_, [](Date failure) { return isTimeAgain(failure, seconds(sdchFailureWindow)); });
}

void JEUSdchManager::updateSdchEnabledStatus() {
    clearSdchFailuresOutsideOfWindow();
    // One failure is tolerated; the second within the window turns the offer off.
    const bool enabled = sdchFailureTimestampList_.size() <= 1;
    // The previous state tells whether the offer was on until now. A restart begins with off, so
    // the same rest isn't reported again.
    const bool wasEnabled = sdchEnabled_.exchange(enabled);
    if (enabled) return;
    // The rest is measured from this call, so a restart during it begins another twelve hours.
    dispatchQueue_->after(sdchFailureWindow, weakly(this, [this] { sdchEnabled_ = true; }));
    if (wasEnabled) JEUAnalytics::disabledSdch();
}

}  // namespace dulm
