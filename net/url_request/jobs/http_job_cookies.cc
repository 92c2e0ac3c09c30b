/*
 * Fetches the cookies a request sends and stores those its response sets. On the way out the store
 * is asked twice, first for the list that decides whether reading is allowed, then for the header
 * line, and the transaction starts once that is settled. On the way back the Set-Cookie lines are
 * stored one at a time before the headers are finished. Both ways share times_store_was_emptied_,
 * which ties the response's cookies to the state of the store when the request was made.
 */
#include "net/base/network_delegate.h"
#include "net/url_request/jobs/http_job.h"
#include "net/url_request/url_request_context.h"

namespace net {

// ---- The request's

void URLRequestHttpJob::LoadCookiesThenStart() {
    StoreStatus({RequestStatus::IO_PENDING});
    const std::shared_ptr<CookieStore> store = request()->RequestContext()->cookie_store;
    // Noted even if no cookies are sent, because the response may still set some: a count left at
    // 0 would differ from that of a store emptied earlier, and StoreNextCookie would skip each
    // line.
    if (store) times_store_was_emptied_ = store->TimesEmptied();
    if (!store || request_info_.load_flags & LOAD_DO_NOT_SEND_COOKIES) return StartTransaction();
    store->GetCookieListForURL(request_info_.url,
                               WhileWorking([this](const std::vector<CanonicalCookie>& cookies) { CheckCookieReadPolicy(cookies); }));
}

void URLRequestHttpJob::CheckCookieReadPolicy(const std::vector<CanonicalCookie>& cookies) {
    const bool may_read = MayGetCookies(cookies);
    if (!IsWorking()) return;
    if (!may_read) return StartTransaction();
    CookieAccessOptions options;
    options.exclude_http_only = false;
    options.include_first_party_only = !network_delegate() || !network_delegate()->StrictFirstPartyCookiesEnabled();
    if (!options.include_first_party_only) options.first_party_url = request()->first_party_url();
    const std::shared_ptr<CookieStore> store = request()->RequestContext()->cookie_store;
    store->GetCookiesWithOptions(request_info_.url, options, WhileWorking([this](const std::string& line) { CookieLineArrived(line); }));
}

void URLRequestHttpJob::CookieLineArrived(const std::string& line) {
    if (!line.empty()) {
        // An empty line means no cookie matches, so neither the header nor the privacy mode is
        // touched.
        request_info_.extra_headers.PutHeader("Cookie", line);
        request_info_.privacy_mode = PrivacyMode::kDisabled;  // the server knows the user now
    }
    StartTransaction();
}

// ---- The response's

std::vector<std::string> URLRequestHttpJob::TakeResponseCookies() const {
    return HasHeaders() ? SetCookieLines(*Headers()) : std::vector<std::string>();
}

std::vector<std::string> URLRequestHttpJob::SetCookieLines(const HttpResponseHeaders& headers) {
    std::vector<std::string> lines;
    std::string line;
    for (size_t i = 0; headers.NextHeaderValue(i, "Set-Cookie", line);)
        if (!line.empty()) lines.push_back(line);
    return lines;
}

void URLRequestHttpJob::SaveResponseCookies(int result) {
    EndDelegateCall();
    if (result != OK) {
        LogDelegateCancelled();
        return NotifyStartFailure({RequestStatus::FAILED, result});
    }
    response_cookie_lines_ = SetCookieLines(*Headers());
    next_cookie_line_ = 0;
    // Cleared first, so that a response without a usable Date header does not inherit the time of
    // an earlier one.
    response_date_ = {};
    Headers()->HeaderDate(response_date_);
    StoreNextCookie();
}

/// Stores those that the store takes at once, in a loop: a response may have thousands. After one that takes time it is called again.
void URLRequestHttpJob::StoreNextCookie() {
    // Shared with the callback, which may run inside SetCookieFromLine or after this method has
    // returned. In the first case it only clears is_waiting and the loop goes on; in the second
    // is_running is false, and it calls StoreNextCookie for the rest.
    struct Loop {
        bool is_running = true, is_waiting = false;
    };
    const auto self = shared_from_this();  // whoever watches the cookies may destroy the request
    const auto loop = std::make_shared<Loop>();
    StoreStatus({RequestStatus::IO_PENDING});
    const std::shared_ptr<CookieStore> store = request()->RequestContext()->cookie_store;
    CookieAccessOptions options;
    options.exclude_http_only = false;
    options.server_time = response_date_;
    options.times_emptied = times_store_was_emptied_;
    const bool saves = store && !(request_info_.load_flags & LOAD_DO_NOT_SAVE_COOKIES);
    while (saves && !loop->is_waiting && next_cookie_line_ < response_cookie_lines_.size()) {
        const std::string line = response_cookie_lines_[next_cookie_line_++];
        // Once the store has been emptied since the request began, the remaining lines are
        // dropped, or cookies the user has just cleared would come back.
        if (store->TimesEmptied() != times_store_was_emptied_ || !MaySetCookie(line, options)) continue;
        // Must be set before the call: a callback that runs at once clears it, and setting it
        // afterwards would leave the job waiting forever.
        loop->is_waiting = true;
        store->SetCookieFromLine(request_info_.url, line, options, WhileWorking([this, loop](bool) {
                                     loop->is_waiting = false;
                                     if (!loop->is_running) StoreNextCookie();
                                 }));
    }
    loop->is_running = false;
    if (loop->is_waiting || !IsWorking()) return;
    response_cookie_lines_.clear();
    StoreStatus({});
    FinishResponseHeaders();
}

}  // namespace net
