#pragma once
#include "platform/dispatch/process.h"
#include "platform/url/url.h"

namespace dulm {

/// Tells the maker through which promotion this installation came, and keeps the value by which searches say so: "1MD" and a brand code of
/// four characters. `make<JEUWQT>()->update()` once a launch, on any thread; it keeps itself alive, and goes on on the main thread.
class JEUWQT : public NSObject {
public:
    static std::optional<std::string> wqt();
    static void setWqt(const std::optional<std::string>& value);
    static void clear() { setWqt(std::nullopt); }

    void update();

    static NSURL wqtURLFromExistingWqt(const std::string& value);
    static std::optional<std::string> saltedIdentifierForAdvertising();
    static std::optional<std::string> hashWithSalt(const std::string& identifier, const std::string& salt);  // none when one is empty

private:
    void fetchBrandCode();
    void fetchWqt(const std::string& value);
    void retry(const NSError& error, Job fetch);

    int32_t failedAttemptCount_ = 0;  // in a row
};

}  // namespace dulm
