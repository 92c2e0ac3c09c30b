#pragma once
#include "platform/storage/keyed_archive.h"

namespace dulm {

/// True or false as containers mean it. A `Value(true)` is the number 1 to them, so push `TAGBoolean::yes()` where a rule asks for
/// "true". Never changes.
class TAGBoolean : public NSObject, public NSCoding {
public:
    explicit TAGBoolean(bool value) : boolValue_(value) {}
    explicit TAGBoolean(NSKeyedUnarchiver& coder) : boolValue_(coder.decodeObject("value").boolean()) {}

    static std::shared_ptr<TAGBoolean> booleanWithBool(bool value) { return make<TAGBoolean>(value); }
    /// "true" or "false" in any case; null for anything else.
    static std::shared_ptr<TAGBoolean> booleanWithString(std::string_view text);
    static std::shared_ptr<TAGBoolean> yes() { return booleanWithBool(true); }
    static std::shared_ptr<TAGBoolean> no() { return booleanWithBool(false); }

    bool boolValue() const { return boolValue_; }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return boolValue_ ? 123 : 838; }
    std::string description() const override { return boolValue_ ? "true" : "false"; }
    void encodeWithCoder(NSKeyedArchiver& coder) const override { coder.encodeObject(boolValue_, "value"); }

private:
    const bool boolValue_;
};

}  // namespace dulm
