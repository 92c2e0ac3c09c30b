// The jars whose lasting cookies outlive the program, sealed: many of them are logins.

#include "platform/url/shared_cookies.h"

#include "platform/storage/property_list.h"
#include "platform/url/cookie.h"
#include "platform/url/sealed.h"

namespace dulm {
namespace {

using Cookies = std::vector<NSHTTPCookie>;

Cookies cookiesFrom(const Array& notes) {
    Cookies cookies;
    for (const Value& note : notes)
        if (const auto cookie = note.getIf<Dictionary>() ? NSHTTPCookie::fromProperties(*note.getIf<Dictionary>()) : std::nullopt)
            cookies.push_back(*cookie);
    return cookies;
}

class LastingCookieStorage : public NSHTTPCookieStorage {
public:
    explicit LastingCookieStorage(const std::string& name)
        : file_(*this, pathAppending(NSFileManager::defaultManager().libraryFolder(), "Cookies/" + name),
                {.takeIn = [this](const Value& saved) { return takeIn(saved); },
                 .content = [this] { return notes(); },
                 .mustGo = [this](const Value& old) { return holdsOneThatIsGone(old); },
                 .didSave = [this] { forgetWhatWasGone(); },
                 .format = sealedPropertyList()}) {}

    Cookies cookies() override {
        file_.read();
        return NSHTTPCookieStorage::cookies();
    }
    Cookies cookiesForURL(const NSURL& url) override {
        file_.read();
        return NSHTTPCookieStorage::cookiesForURL(url);
    }
    void setCookie(const NSHTTPCookie& cookie) override {
        if (cookie.value().empty()) noteGone(cookie);  // a way of signing out
        NSHTTPCookieStorage::setCookie(cookie);
        file_.changed();
    }
    void deleteCookie(const NSHTTPCookie& cookie) override {
        if (!file_.read()) noteGone(cookie);  // it may be there
        if (remove(cookie)) noteGone(cookie);
        file_.changed();
    }
    void deleteCookies(const Matches& match) override {
        if (!file_.read()) file_.forget();  // rather none than those of somebody who has signed out
        {
            std::lock_guard guard(lock_);
            if (lent_) {
                std::copy_if(lent_->begin(), lent_->end(), std::back_inserter(gone_), match);
                std::erase_if(*lent_, match);
            }
        }
        NSHTTPCookieStorage::deleteCookies(match);
        file_.changed();
    }

    void lend() {
        Cookies own = cookies();
        std::lock_guard guard(lock_);
        lent_ = std::move(own);
    }
    void takeBack() {
        {
            std::lock_guard guard(lock_);
            addOlderCookies(std::exchange(lent_, std::nullopt).value_or(Cookies()));  // some may have been read meanwhile
        }
        file_.changed();
    }

    bool isLent() {
        std::lock_guard guard(lock_);
        return lent_.has_value();
    }

protected:
    void didMake() override { file_.read(); }

private:
    bool takeIn(const Value& saved) {
        if (!saved.getIf<Array>()) return false;
        Cookies older = cookiesFrom(*saved.getIf<Array>());
        std::lock_guard guard(lock_);
        for (const NSHTTPCookie& gone : gone_) std::erase_if(older, [&](auto& one) { return one.isNamesakeOf(gone); });
        if (lent_)
            lent_->insert(lent_->begin(), older.begin(), older.end());
        else
            addOlderCookies(std::move(older));
        return true;
    }

    void noteGone(const NSHTTPCookie& cookie) {
        std::lock_guard guard(lock_);
        if (!lent_) gone_.push_back(cookie);
    }
    void forgetWhatWasGone() {
        std::lock_guard guard(lock_);
        gone_.erase(gone_.begin(), gone_.begin() + ptrdiff_t(std::exchange(goneInNotes_, 0)));
    }

    Cookies ownCookies() {
        std::lock_guard guard(lock_);
        return lent_ ? *lent_ : NSHTTPCookieStorage::cookies();
    }

    Value notes() {
        {
            std::lock_guard guard(lock_);
            goneInNotes_ = gone_.size();
        }
        Array notes;
        for (const NSHTTPCookie& cookie : ownCookies()) {
            if (!cookie.expiresDate() || isOver(cookie)) continue;
            Dictionary properties = cookie.properties();
            properties.erase(NSHTTPCookieMaximumAge);  // it would begin anew with every launch
            properties[NSHTTPCookieExpires] = std::min(*cookie.expiresDate(), Date::distantFuture());
            if (propertyListFromValue(properties)) notes.push_back(std::move(properties));  // one that is no text mustn't cost the others
        }
        return notes;
    }

    /// Then somebody may have signed out. One that was only renewed, or had to make room, is better than none.
    bool holdsOneThatIsGone(const Value& old) {
        const Cookies before = cookiesFrom(*old.getIf<Array>());
        std::lock_guard guard(lock_);
        return std::any_of(before.begin(), before.end(), [&](const NSHTTPCookie& cookie) {
            const auto isNamesake = [&](auto& one) { return one.isNamesakeOf(cookie); };
            return !cookie.hasExpired() && std::any_of(gone_.begin(), gone_.end(), isNamesake);
        });
    }

    Lock lock_;                    // guards the next three
    Cookies gone_;                 // since the file was written last, or unread
    size_t goneInNotes_ = 0;       // of these, what the notes that are to be written take account of
    std::optional<Cookies> lent_;  // what the disk has, while the cookies in the jar aren't ours
    KeptFile file_;
};

struct SharedCookieStorage : LastingCookieStorage {
    SharedCookieStorage() : LastingCookieStorage("Cookies") {}
};
struct WebViewCookieStorage : LastingCookieStorage {
    WebViewCookieStorage() : LastingCookieStorage("WebViews") {}
};

}  // namespace

std::shared_ptr<NSHTTPCookieStorage> NSHTTPCookieStorage::sharedHTTPCookieStorage() { return strong(&shared<SharedCookieStorage>()); }
std::shared_ptr<NSHTTPCookieStorage> NSHTTPCookieStorage::webViewCookieStorage() { return strong(&shared<WebViewCookieStorage>()); }

void lendSharedCookies() { shared<SharedCookieStorage>().lend(); }
void takeSharedCookiesBack() { shared<SharedCookieStorage>().takeBack(); }
bool areSharedCookiesLent() { return shared<SharedCookieStorage>().isLent(); }

}  // namespace dulm
