#pragma once
#include "foundation/logging/error_dialog.h"

namespace dulm {

/// A dialog that nobody sees: remembers what it was told, and `choose("Continue")` presses a button.
struct RecordedDialog : ErrorDialog {
    void setTitle(const std::string& text) override { title = text; }
    void setSubtitle(const std::string& text) override { subtitle = text; }
    void addTitle(const std::string& text, std::function<void()> action) override { buttons[text] = std::move(action); }
    void addCancelTitle(const std::string& text, std::function<void()> action) override { addTitle(text, std::move(action)); }
    void show() override { isShown = true; }
    void choose(const std::string& button) { buttons.at(button)(); }

    /// From now on the running process's dialogs are recorded, in this list.
    static std::vector<std::shared_ptr<RecordedDialog>>& record() {
        struct Dialogs : NSObject {
            std::vector<std::shared_ptr<RecordedDialog>> all;
        };
        auto& all = shared<Dialogs>().all;
        shared<ErrorDialogs>().errorDialog = [&all](bool withDefaultAcknowledgeAction) {
            all.push_back(std::make_shared<RecordedDialog>());
            if (withDefaultAcknowledgeAction) all.back()->addTitle("OK", [] {});
            return all.back();
        };
        return all;
    }

    std::string title, subtitle;
    std::map<std::string, std::function<void()>> buttons;
    bool isShown = false;
};

}  // namespace dulm
