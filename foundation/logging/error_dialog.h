#pragma once
#include <functional>
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

/// What the ground floor needs of an error dialog. The screens stand above it, so they bring the real one.
class ErrorDialog {
public:
    virtual ~ErrorDialog() = default;
    virtual void setTitle(const std::string& title) = 0;
    virtual void setSubtitle(const std::string& subtitle) = 0;
    virtual void addTitle(const std::string& title, std::function<void()> action) = 0;  // a button
    virtual void addCancelTitle(const std::string& title, std::function<void()> action) = 0;
    virtual void show() = 0;
};

/// Where the screens put it: `shared<ErrorDialogs>().errorDialog = …`. As long as they haven't, nobody sees a dialog.
struct ErrorDialogs : NSObject {
    std::function<std::shared_ptr<ErrorDialog>(bool withDefaultAcknowledgeAction)> errorDialog;
};

}  // namespace dulm
