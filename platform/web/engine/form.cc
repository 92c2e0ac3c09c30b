#include "platform/web/engine/form.h"

#include "net/url/percent_escape.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/text/foreign_text.h"
#include "platform/web/engine/layout.h"

namespace dulm {

using FormFields = std::vector<std::pair<std::string, std::string>>;

static std::string typeOf(const WebNode& node) {
    const std::string type = lowercaseAscii(node.attributeOr("type"));
    return node.tag == "button" && type.empty() ? "submit" : type;
}

static bool isSubmitter(const WebNode& node) {
    return (node.tag == "input" || node.tag == "button") && (typeOf(node) == "submit" || typeOf(node) == "image");
}

bool isSwitchedOff(const WebNode& node) {
    for (const WebNode* above = &node; above; above = above->parent)
        if ((above == &node || above->tag == "fieldset" || above->tag == "optgroup") && above->attribute("disabled")) return true;
    return false;
}

std::vector<WebNode*> optionsOf(WebNode& select) {
    std::vector<WebNode*> options;
    WebDocument::visit(select, [&](WebNode& node) {
        if (node.tag == "option") options.push_back(&node);
        return true;
    });
    return options;
}

std::string valueOfField(const WebNode& node) {
    if (node.enteredValue) return *node.enteredValue;
    if (node.tag == "textarea") {
        const std::string text = node.textContent();
        return text.starts_with('\n') ? text.substr(1) : text;
    }
    if (node.tag == "option") return node.attributeOr("value", withoutExtraSpace(node.textContent()));
    if (node.tag != "select") {
        const WebControl kind = kindOfControl(node);
        const std::string value = node.attributeOr("value", kind == WebControl::Check ? "on" : "");
        return kind == WebControl::Line ? replaceAll(replaceAll(value, "\r", ""), "\n", "") : value;
    }
    const auto chosen = chosenOptionsOf(node);
    return chosen.empty() ? "" : valueOfField(*chosen[0]);
}

/// Where only one can be chosen, it is the last that the page names, else the first.
std::vector<WebNode*> chosenOptionsOf(const WebNode& select) {
    const auto options = optionsOf(const_cast<WebNode&>(select));
    std::vector<WebNode*> chosen;
    for (WebNode* one : options)
        if (one->isChosen.value_or(one->attribute("selected") != nullptr)) chosen.push_back(one);
    if (select.attribute("multiple")) return chosen;
    if (!chosen.empty()) return {chosen.back()};
    const auto first = std::find_if_not(options.begin(), options.end(), [](const WebNode* one) { return isSwitchedOff(*one); });
    return first == options.end() ? std::vector<WebNode*>() : std::vector{*first};
}

bool isFieldChosen(const WebNode& node) {
    if (node.isChosen) return *node.isChosen;
    if (node.tag != "option") return node.attribute("checked") != nullptr;
    const WebNode* select = node.parent;
    while (select && select->tag != "select") select = select->parent;
    const auto chosen = select ? chosenOptionsOf(*select) : std::vector<WebNode*>();
    return std::find(chosen.begin(), chosen.end(), &node) != chosen.end();
}

/// The fields of a page, each with its form or none: in one go, for there may be thousands.
static std::vector<std::pair<WebNode*, WebNode*>> fieldsAndForms(WebDocument& page) {
    std::map<std::string, WebNode*> named;
    std::vector<std::pair<WebNode*, WebNode*>> fields;
    WebDocument::visit(page.root(), [&](WebNode& node) {
        if (node.tag == "form") named.emplace(node.attributeOr("id"), &node);
        if (node.isField()) fields.emplace_back(&node, nullptr);
        return true;
    });
    for (auto& [field, form] : fields) {
        if (const std::string* wanted = field->attribute("form")) {
            const auto known = named.find(*wanted);
            form = known == named.end() ? nullptr : known->second;
            continue;
        }
        form = field->form ? page.node(field->form) : field->parent;
        while (form && form->tag != "form") form = form->parent;
    }
    return fields;
}

WebNode* formOf(WebDocument& page, const WebNode& control) {
    for (const auto& [field, form] : fieldsAndForms(page))
        if (field == &control) return form;
    return nullptr;
}

/// No form: those that belong to none.
static std::vector<WebNode*> controlsOf(WebDocument& page, const WebNode* wanted) {
    std::vector<WebNode*> controls;
    for (const auto& [field, form] : fieldsAndForms(page))
        if (form == wanted) controls.push_back(field);
    return controls;
}

static bool isRadio(const WebNode& node) { return node.tag == "input" && typeOf(node) == "radio"; }

void chooseRadio(WebDocument& page, WebNode& node) {
    const std::string name = node.attributeOr("name");
    for (WebNode* other : controlsOf(page, formOf(page, node)))
        if (isRadio(*other) && other->attributeOr("name") == name) other->isChosen = false;
    node.isChosen = true;
}

void chooseOneOfEachGroup(WebDocument& page) {
    std::map<std::pair<WebNode*, std::string>, WebNode*> groups;
    for (const auto& [field, form] : fieldsAndForms(page)) {
        if (!isRadio(*field) || !isFieldChosen(*field)) continue;
        WebNode*& chosen = groups[{form, field->attributeOr("name")}];
        const bool staysChosen = chosen && chosen->isChosen && !field->isChosen;
        if (WebNode* other = staysChosen ? field : std::exchange(chosen, field)) other->isChosen = false;
    }
}

WebNode* submitterOf(WebDocument& page, const WebNode& form) {
    for (WebNode* control : controlsOf(page, &form))
        if (isSubmitter(*control)) return control;
    return nullptr;
}

void resetForm(WebDocument& page, const WebNode& form) {
    for (WebNode* control : controlsOf(page, &form)) {
        control->enteredValue.reset();
        control->isChosen.reset();
        for (WebNode* option : optionsOf(*control)) option->isChosen.reset();
    }
    chooseOneOfEachGroup(page);
}

/// Blanks come along when an address is typed or pasted, and no server would know it with them.
static std::string valueToSend(const WebNode& field) {
    const std::string type = typeOf(field), value = valueOfField(field);
    if (field.tag != "input" || (type != "email" && type != "url")) return value;
    std::vector<std::string> addresses = type == "email" && field.attribute("multiple") ? split(value, ",") : std::vector{value};
    for (std::string& address : addresses) address = trim(address);
    return join(addresses, ",");
}

static FormFields fieldsOf(WebDocument& page, const WebNode& form, const WebNode* submitter) {
    FormFields fields;
    for (WebNode* control : controlsOf(page, &form)) {
        const std::string name = control->attributeOr("name"), type = typeOf(*control);
        if (isSwitchedOff(*control)) continue;
        if (type == "image" && control == submitter) {
            const std::string prefix = name.empty() ? "" : name + ".";
            fields.insert(fields.end(), {{prefix + "x", "1"}, {prefix + "y", "1"}});
            continue;
        }
        const WebControl kind = kindOfControl(*control);
        const bool isSent = kind == WebControl::Button ? control == submitter : kind != WebControl::Check || isFieldChosen(*control);
        if (name.empty() || !isSent) continue;
        if (control->tag != "select") {
            fields.emplace_back(name, valueToSend(*control));
            continue;
        }
        for (const WebNode* option : chosenOptionsOf(*control))
            if (!isSwitchedOff(*option)) fields.emplace_back(name, valueOfField(*option));
    }
    return fields;
}

static std::string withNetworkLineEnds(const std::string& text) { return replaceAll(replaceAll(text, "\r\n", "\n"), "\n", "\r\n"); }

static std::string urlEncoded(const FormFields& fields) {
    const auto encoded = [](const std::string& text) {
        std::string result;
        for (const char c : withNetworkLineEnds(text)) {
            const bool isPlain =
                (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '*' || c == '-' || c == '.' || c == '_';
            if (isPlain)
                result += c;
            else if (c == ' ')
                result += '+';
            else
                net::AppendPercentTriplet(uint8_t(c), result);
        }
        return result;
    };
    std::vector<std::string> pairs;
    for (const auto& [name, value] : fields) pairs.push_back(encoded(name) + "=" + encoded(value));
    return join(pairs, "&");
}

static std::string multipart(const FormFields& fields, const std::string& boundary) {
    std::string body;
    for (const auto& [name, value] : fields) {
        const std::string safeName = replaceAll(replaceAll(replaceAll(name, "\"", "%22"), "\r", "%0D"), "\n", "%0A");
        body +=
            "--" + boundary + "\r\nContent-Disposition: form-data; name=\"" + safeName + "\"\r\n\r\n" + withNetworkLineEnds(value) + "\r\n";
    }
    return body + "--" + boundary + "--\r\n";
}

// What somebody has entered

/// Fields are known by names that they also have when the page comes again with another token, or with a notice above them.
static void visitFields(WebDocument& page, const std::function<void(const std::string& name, WebNode& field)>& visit) {
    std::string list;
    std::map<std::string, int> namesakes;
    WebDocument::visit(page.root(), [&](WebNode& node) {
        const std::string type = typeOf(node);
        if (node.tag == "select") list = node.attributeOr("name");
        const bool isOption = node.tag == "option", isChoice = isOption || kindOfControl(node) == WebControl::Check;
        if (!isOption && node.tag != "textarea" && (node.tag != "input" || type == "password")) return true;
        const std::string name =
            join({node.tag, type, isOption ? list : node.attributeOr("name"), isChoice ? valueOfField(node) : ""}, "\n");
        visit(name + "\n" + std::to_string(namesakes[name]++), node);
        return true;
    });
}

EnteredFields enteredFields(WebDocument& page) {
    EnteredFields entered;
    if (page.first([](const WebNode& node) { return node.enteredValue || node.isChosen; }))
        visitFields(page, [&](const std::string& name, const WebNode& field) {
            if (field.enteredValue || field.isChosen) entered[name] = {field.enteredValue, field.isChosen};
        });
    return entered;
}

void enterAgain(WebDocument& page, const EnteredFields& entered) {
    if (entered.empty()) return;
    visitFields(page, [&](const std::string& name, WebNode& field) {
        const auto known = entered.find(name);
        if (known != entered.end()) std::tie(field.enteredValue, field.isChosen) = known->second;
    });
}

// Requests

std::shared_ptr<NSMutableURLRequest> requestOfForm(WebDocument& page, const WebNode& form, const WebNode* submitter, const NSURL& url,
                                                   const NSURL& base) {
    const auto setting = [&](const char* name) {
        const std::string* own = submitter ? submitter->attribute(std::string("form") + name) : nullptr;
        return own ? *own : form.attributeOr(name);
    };
    const std::string action = trim(setting("action"));
    const NSURL address = action.empty() ? url : base.resolve(action);
    if (!address) return nullptr;
    FormFields fields = fieldsOf(page, form, submitter);
    const std::string letterSet = form.attributeOr("accept-charset", page.letterSet);
    for (auto& [name, value] : fields) name = textForWeb(name, letterSet), value = textForWeb(value, letterSet);
    if (!equalIgnoringAsciiCase(setting("method"), "post")) {
        const std::string& text = address.absoluteString();
        const NSURL asked = NSURL::fromString(text.substr(0, text.find_first_of("?#")) + "?" + urlEncoded(fields));
        return asked ? make<NSMutableURLRequest>(asked) : nullptr;
    }
    const auto request = make<NSMutableURLRequest>(address);
    request->HTTPMethod = "POST";
    if (equalIgnoringAsciiCase(setting("enctype"), "multipart/form-data")) {
        static const std::string boundary = "----DulmForm" + makeUUID();  // one for all: a form that is sent again is known by its bytes
        request->HTTPBody = Data(multipart(fields, boundary));
        request->setValue("multipart/form-data; boundary=" + boundary, "Content-Type");
    } else {
        request->HTTPBody = Data(urlEncoded(fields));
        request->setValue("application/x-www-form-urlencoded", "Content-Type");
    }
    return request;
}

}  // namespace dulm
