#pragma once
#include "platform/base/geometry.h"
#include "platform/script/script_context.h"
#include "platform/url/url.h"
#include "platform/web/engine/document.h"

namespace dulm {

class WebLayout;

/// Runs the application's scripts against one page.
class WebScripts {
public:
    /// What a script may ask of the page and change.
    class Page {
    public:
        virtual ~Page() = default;
        virtual WebDocument& document() = 0;
        virtual const WebLayout* layout() = 0;  // as the page now is; null when it can't be laid out
        virtual void documentDidChange() = 0;
        virtual CGRect visiblePart() const = 0;
        virtual void scrollTo(CGPoint point) = 0;
        virtual NSURL url() const = 0;
        virtual void press(WebNode& node) = 0;
        virtual std::vector<std::string> messageHandlerNames() const = 0;
        virtual void scriptSent(const std::string& handlerName, const Value& body) = 0;
    };

    explicit WebScripts(Page& page);
    Result<Value> evaluate(const std::string& script);  // lists and dictionaries as such
    Result<Value> evaluateAsText(const std::string& script);

private:
    Value answer(const Array& question);
    Value answerAboutNode(const std::string& what, WebNode& node, const Array& question);
    Value changeNode(const std::string& what, WebNode& node, const Array& question);
    std::string placesOf(const WebNode& node, bool asOne);  // on the screen, line by line or all around them
    std::string idsOf(const std::vector<WebNode*>& nodes) const;
    Page& page_;
    ScriptContext context_;
};

}  // namespace dulm
