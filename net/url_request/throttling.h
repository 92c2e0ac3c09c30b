#pragma once
#include <deque>
#include <map>
#include <memory>
#include <string>

#include "net/base/log/net_log.h"
#include "net/base/retry_backoff.h"
#include "net/url/qurl.h"

namespace net {

class URLRequest;

/// Spares a server that is failing: after some errors, requests for the same URL are refused for a while, which grows. Lives on the network
/// thread.
class ThrottlingEntry {
public:
    ThrottlingEntry(std::string url_id, NetLog* net_log);

    bool ShouldRefuse(const URLRequest& request);  // never one that the user asked for
    void NoteResponseCode(int status_code);
    void NoteMalformedBody(int status_code);  // after its status code, which was taken for a success
    /// Takes a place among those who send, and tells how long to wait for it: so many in so much time.
    Duration ReserveSendTime(TimeTicks earliest);

    TimeTicks BackoffReleaseTime() const { return backoff_.ReleaseTime(); }
    void SwitchOffBackoff() { is_backoff_disabled_ = true; }
    bool HasRested() const;  // so its registry may forget it, unless somebody still holds it

private:
    const std::string url_id_;
    const BoundNetLog net_log_;
    RetryBackoffEntry backoff_;
    bool is_backoff_disabled_ = false;
    TimeTicks sliding_window_release_time_ = TimeTicks::Now();
    std::deque<TimeTicks> send_log_;  // the oldest first
};

/// The entries of one request context, by URL without what differs from one request to the next.
class ThrottlingRegistry {
public:
    explicit ThrottlingRegistry(NetLog* net_log) : net_log_(net_log) {}

    std::shared_ptr<ThrottlingEntry> EntryForURL(const QURL& url);
    static std::string IdForURL(const QURL& url);
    size_t size() const { return entries_.size(); }

private:
    void Collect();

    NetLog* const net_log_;
    std::map<std::string, std::shared_ptr<ThrottlingEntry>> entries_;
    int registrations_since_collection_ = 0;
    bool has_logged_loopback_ = false;
};

}  // namespace net
