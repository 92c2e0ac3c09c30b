#pragma once
#include "platform/ui/application.h"
#include "ui/kit/core/overlay_window.h"

namespace dulm {

/// The application's window. Menus and toasts lie on it as overlays, and show on no other kind of window.
class JEUWindow : public FUEOverlayWindow {
public:
    using FUEOverlayWindow::FUEOverlayWindow;
};

/// Null while another kind of window is the key one.
inline std::shared_ptr<JEUWindow> jeu_keyWindow(const UIApplication& application = UIApplication::sharedApplication()) {
    return std::dynamic_pointer_cast<JEUWindow>(keyWindow(application));
}

}  // namespace dulm
