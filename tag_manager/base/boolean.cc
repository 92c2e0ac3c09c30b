#include "tag_manager/base/boolean.h"

#include "platform/base/text.h"

namespace dulm {

std::shared_ptr<TAGBoolean> TAGBoolean::booleanWithString(std::string_view text) {
    if (equalIgnoringAsciiCase(text, "true")) return yes();
    if (equalIgnoringAsciiCase(text, "false")) return no();
    return nullptr;
}

bool TAGBoolean::isEqual(const NSObject& other) const {
    const auto* boolean = dynamic_cast<const TAGBoolean*>(&other);
    return boolean && boolean->boolValue_ == boolValue_;
}

}  // namespace dulm
