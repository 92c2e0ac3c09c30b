#pragma once
#include "platform/storage/kept_file.h"
#include "platform/url/request.h"

namespace dulm {

/// Offers SDCH to the search and undoes it again. After two bodies within twelve hours that it couldn't decode, it offers nothing for as
/// long, also over a restart. May be used on any thread.
class JEUSdchManager : public NSObject {
public:
    static JEUSdchManager& sharedManager() { return shared<JEUSdchManager>(); }
    JEUSdchManager();

    bool isSdchEnabled() const { return sdchEnabled_; }
    Dictionary additionalHeadersForRequestURL(const NSURL& url) const;

    /// Undoes gzip, then SDCH; none when that has failed. Also has the dictionaries fetched that the response announces.
    std::optional<Data> decompressData(Data data, const NSHTTPURLResponse& response);
    static Data gunzipDataIfNecessary(const Data& data);
    void sdchDecompressionFailedForURL(const NSURL& url);

private:
    void didMake() override;
    bool takeInFailures(const Value& logged);
    void clearSdchFailuresOutsideOfWindow();
    void updateSdchEnabledStatus();

    std::atomic<bool> sdchEnabled_ = false;
    const QueueRef dispatchQueue_ = Queue::serial("SDCH failures");  // owns what follows, and its file
    std::vector<Date> sdchFailureTimestampList_;                     // the oldest first
    KeptFile failureLog_;
};

}  // namespace dulm
