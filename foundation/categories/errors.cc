#include "foundation/categories/errors.h"

#include "foundation/logging/error_dialog.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"

namespace dulm {

static Value detail(const NSError& error, const char* key) {
    const auto found = error.userInfo().find(key);
    return found == error.userInfo().end() ? Value() : found->second;
}

NSError jeu_errorWithDescription(const std::string& description) {
    return NSError(JEUErrorDomain, 0, {{NSError::localizedDescriptionKey, description}});
}

NSError jeu_underlyingError(const NSError& error) {
    const Value below = detail(error, NSError::underlyingErrorKey);
    return below.getIf<NSError>() ? *below.getIf<NSError>() : NSError();
}

NSError jeu_convertData(const NSError& error) {
    const Value said = detail(error, "data");
    const auto text = said.getIf<Data>() ? textFromUtf8(said.getIf<Data>()->view()) : std::nullopt;
    if (!text) return error;
    Dictionary userInfo = error.userInfo();
    userInfo["data"] = *text;
    return NSError(error.domain(), error.code(), std::move(userInfo));
}

void jeu_showAlert(const NSError& error) {
    logError("%@", error);
    const auto& make = shared<ErrorDialogs>().errorDialog;
    const auto dialog = make ? make(true) : nullptr;
    if (!dialog) return;
    const Value reason = detail(error, NSError::localizedFailureReasonKey);
    dialog->setTitle(error.localizedDescription());
    dialog->setSubtitle((reason.isNull() ? detail(error, NSError::localizedRecoverySuggestionKey) : reason).string());
    dialog->show();
}

}  // namespace dulm
