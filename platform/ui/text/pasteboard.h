#pragma once
#include <optional>

#include "platform/base/value.h"

namespace dulm {

/// Holds one item for whoever wants it: the general pasteboard what the user has copied, a named one what applications tell each
/// other. Only a persistent one outlasts the process. Main thread.
class UIPasteboard : public NSObject {
public:
    explicit UIPasteboard(std::string name) : name_(std::move(name)) {}
    static std::shared_ptr<UIPasteboard> generalPasteboard();
    static std::shared_ptr<UIPasteboard> pasteboardWithName(const std::string& name, bool create);  // null when there is none
    static void removePasteboardWithName(const std::string& name);

    const std::string& name() const { return name_; }
    int64_t changeCount() const { return changeCount_; }
    bool isPersistent() const { return persistent_; }
    void setPersistent(bool persistent);

    std::optional<Data> dataForPasteboardType(const std::string& type) const { return type == type_ ? data_ : std::nullopt; }
    void setData(Data data, const std::string& type);  // in place of whatever it held
    std::optional<std::string> string() const;
    void setString(const std::string& text);

private:
    bool load();
    void save() const;
    const std::string name_;
    std::string type_;
    std::optional<Data> data_;
    int64_t changeCount_ = 0;
    bool persistent_ = false;
};

}  // namespace dulm
