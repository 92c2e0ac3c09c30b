#pragma once
#include "platform/ui/text/pasteboard.h"

namespace dulm {

/// Values that several applications share on a named pasteboard, without a server: each may read and write them, and notices what the
/// others have written. Main thread.
class VRNPasteboardManager : public NSObject {
public:
    static constexpr const char* pasteboardType = "com.quemba.data";

    explicit VRNPasteboardManager(std::string pasteboardName) : pasteboardName_(std::move(pasteboardName)) {}

    Dictionary data();
    void setData(Dictionary data);
    Value objectForKey(const std::string& key);  // null when there is none
    void setObject(const Value& value, const std::string& forKey);

    std::string owner();  // the bundle identifier of the application that has made the pasteboard
    Date lastChangeTimestamp();
    int64_t pasteboardChangeCount();
    void removePasteboard();
    std::string description() const override;

    static std::optional<Dictionary> pasteboardContent(const std::string& pasteboardName);  // raw

private:
    std::shared_ptr<UIPasteboard> pasteboard() const { return UIPasteboard::pasteboardWithName(pasteboardName_, false); }
    void updateCache();
    void updatePasteboard();

    const std::string pasteboardName_;
    int64_t changeCount_ = -1;  // of the pasteboard when it was read; -1: not yet
    Dictionary metadata_, data_;
};

/// The one preference that the maker's applications share: whether links open in its browser. What the numbers mean is theirs to know.
class VRNSharedPreferences : public NSObject {
public:
    static constexpr const char* vastelPasteboardName = "com.quemba.preferences.vastel";
    static VRNSharedPreferences& sharedInstance() { return shared<VRNSharedPreferences>(); }
    VRNPasteboardManager& vastelPasteboardManager() const { return *vastelPasteboardManager_; }

    int32_t openInVastelPreference() { return preferenceIn(vastelPasteboardManager_->data()); }  // 0 when nobody has set it
    void setOpenInVastelPreference(int32_t preference);
    void removeVastelPasteboard() { vastelPasteboardManager_->removePasteboard(); }
    std::string description() const override { return "Vastel Preferences:\n" + vastelPasteboardManager_->description() + "\n"; }

    static int32_t preferenceIn(const Dictionary& data);

private:
    const std::shared_ptr<VRNPasteboardManager> vastelPasteboardManager_ = make<VRNPasteboardManager>(vastelPasteboardName);
};

}  // namespace dulm
