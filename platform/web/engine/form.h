#pragma once
#include "platform/url/request.h"
#include "platform/web/engine/document.h"

namespace dulm {

// What fields hold, and what a form sends.

std::string valueOfField(const WebNode& node);
bool isFieldChosen(const WebNode& node);             // a checkbox, a radio button, an option
bool isSwitchedOff(const WebNode& node);             // also by what it lies in
void chooseRadio(WebDocument& page, WebNode& node);  // and no other of its group
void chooseOneOfEachGroup(WebDocument& page);        // of radio buttons: what was entered counts, else the last that the page names
std::vector<WebNode*> optionsOf(WebNode& select);
std::vector<WebNode*> chosenOptionsOf(const WebNode& select);
void resetForm(WebDocument& page, const WebNode& form);

/// The form that a control belongs to; null when there is none.
WebNode* formOf(WebDocument& page, const WebNode& control);
/// The control that the return key presses; null when the form has none.
WebNode* submitterOf(WebDocument& page, const WebNode& form);

/// What somebody has entered on a page, by field. Passwords aren't kept.
using EnteredFields = std::map<std::string, std::pair<std::optional<std::string>, std::optional<bool>>>;
EnteredFields enteredFields(WebDocument& page);
void enterAgain(WebDocument& page, const EnteredFields& entered);

/// The request that a form makes of its fields; null when its address is none. It goes to the page's, unless it names one, from the base.
std::shared_ptr<NSMutableURLRequest> requestOfForm(WebDocument& page, const WebNode& form, const WebNode* submitter, const NSURL& url,
                                                   const NSURL& base);

}  // namespace dulm
