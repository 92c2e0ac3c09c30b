// The jars whose lasting cookies outlive the program, sealed: many of them are logins.

#include "platform/url/shared_cookies.h"

#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/url/cookie.h"
#include "platform/url/sealed.h"

namespace dulm {

constexpr Duration patienceWithDisk = 60s;

namespace {

class LastingCookieStorage : public NSHTTPCookieStorage {
public:
    explicit LastingCookieStorage(const std::string& name)
        : path_(pathAppending(NSFileManager::defaultManager().libraryFolder(), "Cookies/" + name)) {}
    void setCookie(const NSHTTPCookie& cookie) override {
        NSHTTPCookieStorage::setCookie(cookie);
        saveSoon();
    }
    void deleteCookie(const NSHTTPCookie& cookie) override {
        NSHTTPCookieStorage::deleteCookie(cookie);
        saveSoon();
    }

    void lend() {
        queue_->sync([this] {
            save();
            isLent_ = true;
        });
    }
    void takeBack() {
        queue_->sync([this] { isLent_ = false; });
        saveSoon();
    }

protected:
    void didMake() override {
        const auto sealed = NSFileManager::defaultManager().read(path_);
        const auto list = sealed ? unsealedForThisPhone(*sealed) : std::nullopt;
        const Value notes = list ? valueFromPropertyList(*list).valueOr({}) : Value();
        if (!notes.getIf<Array>()) return;
        for (const Value& note : *(saved_ = *notes.getIf<Array>()))
            if (const auto cookie = note.getIf<Dictionary>() ? NSHTTPCookie::fromProperties(*note.getIf<Dictionary>()) : std::nullopt)
                NSHTTPCookieStorage::setCookie(*cookie);
    }

private:
    void saveSoon() {
        if (!saveIsComing_.exchange(true)) queue_->async(weakly(this, [this] { save(); }));
    }

    Array notesOfLastingCookies() {
        Array notes;
        for (const NSHTTPCookie& cookie : cookies()) {
            if (!cookie.expiresDate() || cookie.hasExpired()) continue;
            Dictionary properties = cookie.properties();
            properties.erase(NSHTTPCookieMaximumAge);  // it would begin anew with every launch
            properties[NSHTTPCookieExpires] = std::min(*cookie.expiresDate(), Date::distantFuture());
            if (propertyListFromValue(properties)) notes.push_back(std::move(properties));  // one that is no text mustn't cost the others
        }
        return notes;
    }

    void save() {
        saveIsComing_ = false;
        if (isLent_) return;
        Array notes = notesOfLastingCookies();
        if (notes == saved_) return;
        auto& files = NSFileManager::defaultManager();
        const auto list = propertyListFromValue(notes);
        const auto sealed = list ? sealedForThisPhone(*list) : std::nullopt;
        if (sealed && files.makeFolder(parentOfPath(path_)) && files.write(*sealed, path_)) {
            saved_ = std::move(notes);
            return;
        }
        (void)files.remove(path_);  // rather none than those of somebody who has signed out
        saved_.reset();             // which the disk may have refused, too
        if (nextTry_) nextTry_->invalidate();
        nextTry_ = queue_->after(patienceWithDisk, weakly(this, [this] { save(); }));
    }

    const std::string path_;
    const QueueRef queue_ = Queue::serial("cookies");
    std::atomic<bool> saveIsComing_ = false;
    std::optional<Array> saved_;      // what the disk has, if that is known; the queue's, like the next two
    std::shared_ptr<Timer> nextTry_;  // after one that failed
    bool isLent_ = false;             // the cookies in the jar aren't ours now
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

}  // namespace dulm
