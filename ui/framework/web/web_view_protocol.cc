/*
 * Loads a script from the program's resources and hands its text to the evaluating method of
 * whichever kind of web view this is.
 */
#include "ui/framework/web/web_view_protocol.h"

namespace dulm {

std::optional<std::string> JEUWebViewProtocol::bxr_stringByEvaluatingJavaScriptFromPath(const std::string& name,
                                                                                        const std::string& directory,
                                                                                        const NSBundle& bundle,
                                                                                        VRNResourceLoader& usingLoader) {
    // A file that cannot be loaded turns into an empty script, which is still evaluated; the
    // caller gets no separate sign of it.
    return bxr_stringByEvaluatingJavaScriptFromString(usingLoader.contentsOfFileNamed(name, "js", directory, bundle).value_or(""));
}

void JEUWebViewProtocol::jeu_evaluateJavaScriptFromPath(const std::string& name, const std::string& directory, const NSBundle& bundle,
                                                        VRNResourceLoader& usingLoader, ScriptHandler completion) {
    // An empty script stands in for a missing file here too, so the completion handler is still
    // passed on.
    jeu_evaluateJavaScript(usingLoader.contentsOfFileNamed(name, "js", directory, bundle).value_or(""), std::move(completion));
}

}  // namespace dulm
