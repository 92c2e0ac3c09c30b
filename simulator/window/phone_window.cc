#include "simulator/window/phone_window.h"

#include <cairo.h>

#include "platform/base/text.h"
#include "platform/ui/display_link.h"
#include "platform/ui/keyboard.h"
#include "simulator/window/mouse_finger.h"

// Last, because they take plain words for their macros.
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>

namespace dulm {

namespace {

constexpr double mostOfDisplay = 0.92;    // of its height, at first
constexpr double smallestZoom = 1.0 / 3;  // where one can still guess what is on it

class PhoneWindow : public NSObject {
public:
    PhoneWindow(Display* display, Job whenClosed) : display_(display), whenClosed_(std::move(whenClosed)) {}
    ~PhoneWindow() override;

protected:
    void didMake() override;

private:
    void create();
    void loseDisplay();
    void fitScreen();
    void fitWindow(CGSize window);
    void readEvents();
    void handle(XEvent& event);
    void handleButton(const XButtonEvent& event);
    void handleKey(XKeyEvent& event);
    void goBack();
    void scheduleFrame();
    void drawFrame();
    void show(const CGRect& part);
    CGPoint pointAt(int x, int y) const { return {(x - corner_.x) / zoom_, (y - corner_.y) / zoom_}; }

    Display* const display_;
    const Job whenClosed_;
    UIScreen& screen_ = UIScreen::mainScreen();
    const std::shared_ptr<MouseFinger> finger_ = make<MouseFinger>();
    Window window_ = 0;
    Atom closeMessage_ = 0;
    XIM inputMethod_ = nullptr;
    XIC input_ = nullptr;
    std::shared_ptr<DescriptorWatch> watch_;
    CGSize size_;        // of the phone's screen, in points
    CGSize windowSize_;  // in pixels
    double zoom_ = 1;    // pixels of the window in a point
    CGPoint corner_;     // of the screen in the window, which may be wider or taller
    bool isFrameDue_ = false, isExposed_ = false, isDisplayGone_ = false;
    double lastFrameAt_ = 0;
};

void PhoneWindow::didMake() {
    const double tallest = mostOfDisplay * DisplayHeight(display_, DefaultScreen(display_));
    const double height = UIDevice::current().screenHeight, fitting = tallest / height;
    // Without these two the library would end the program, and nothing would be saved.
    XSetIOErrorHandler([](Display*) { return 0; });
    XSetIOErrorExitHandler(
        display_, [](Display*, void* window) { static_cast<PhoneWindow*>(window)->loseDisplay(); }, this);
    zoom_ = fitting < 1 ? fitting : std::min(std::floor(fitting), screen_.scale());  // whole pixels are sharper
    create();
    watch_ = mainQueue()->whenReadable(ConnectionNumber(display_), weakly(this, [this] { readEvents(); }));
    screen_.whenChanged(this, [this] { scheduleFrame(); });
    readEvents();
}

PhoneWindow::~PhoneWindow() {
    watch_->invalidate();
    if (isDisplayGone_) return;
    if (input_) XDestroyIC(input_);
    if (inputMethod_) XCloseIM(inputMethod_);
    XCloseDisplay(display_);
}

void PhoneWindow::create() {
    window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
    XStoreName(display_, window_, "Dulm");
    XSelectInput(display_, window_,
                 ExposureMask | StructureNotifyMask | ButtonPressMask | ButtonReleaseMask | Button1MotionMask | KeyPressMask);
    closeMessage_ = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(display_, window_, &closeMessage_, 1);
    inputMethod_ = XOpenIM(display_, nullptr, nullptr, nullptr);
    if (inputMethod_)
        input_ = XCreateIC(inputMethod_, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window_, nullptr);
    fitScreen();
    XMapWindow(display_, window_);
}

/// As at a log-out. Called inside whatever we have asked of the library, which then returns.
void PhoneWindow::loseDisplay() {
    if (std::exchange(isDisplayGone_, true)) return;
    if (watch_) watch_->invalidate();
    whenClosed_();
}

void PhoneWindow::fitScreen() {
    if (std::exchange(size_, screen_.bounds().size()) == screen_.bounds().size()) return;
    const auto width = int(size_.width), height = int(size_.height);
    XSizeHints hints{};
    hints.flags = PMinSize | PAspect;
    hints.min_width = int(width * smallestZoom);
    hints.min_height = int(height * smallestZoom);
    hints.min_aspect = hints.max_aspect = {width, height};
    XSetWMNormalHints(display_, window_, &hints);
    windowSize_ = {std::round(width * zoom_), std::round(height * zoom_)};
    corner_ = {};
    XResizeWindow(display_, window_, unsigned(windowSize_.width), unsigned(windowSize_.height));
}

/// The screen fills as much of the window as it can, in the middle.
void PhoneWindow::fitWindow(CGSize window) {
    if (std::exchange(windowSize_, window) == window) return;
    zoom_ = std::min(window.width / size_.width, window.height / size_.height);
    corner_ = {std::floor((window.width - size_.width * zoom_) / 2), std::floor((window.height - size_.height * zoom_) / 2)};
    isExposed_ = true;
    scheduleFrame();
}

// In

/// Also sends what waits to be sent. Any call of the library may read events ahead, so this comes after each batch of them.
void PhoneWindow::readEvents() {
    while (!isDisplayGone_ && XPending(display_)) {
        XEvent event;
        XNextEvent(display_, &event);
        if (!XFilterEvent(&event, None)) handle(event);
    }
}

void PhoneWindow::handle(XEvent& event) {
    switch (event.type) {
        case Expose:
            isExposed_ = true;
            return scheduleFrame();
        case ConfigureNotify:
            return fitWindow({double(event.xconfigure.width), double(event.xconfigure.height)});
        case ButtonPress:
        case ButtonRelease:
            return handleButton(event.xbutton);
        case MotionNotify:
            return finger_->move(pointAt(event.xmotion.x, event.xmotion.y));
        case KeyPress:
            return handleKey(event.xkey);
        case MappingNotify:
            XRefreshKeyboardMapping(&event.xmapping);
            return;
        case ClientMessage:
            if (Atom(event.xclient.data.l[0]) == closeMessage_) whenClosed_();
    }
}

void PhoneWindow::handleButton(const XButtonEvent& event) {
    const CGPoint at = pointAt(event.x, event.y);
    if (event.type == ButtonRelease) {
        if (event.button == Button1) finger_->release();
    } else if (event.button == Button1) {
        finger_->press(at);
    } else if (event.button == Button4 || event.button == Button5) {
        finger_->turnWheel(at, event.button == Button5 ? 1 : -1);
    }
}

static std::optional<UIEditKey> editKey(KeySym key) {
    constexpr struct {
        KeySym key, onPad;
        UIEditKey means;
    } keys[] = {{XK_Left, XK_KP_Left, UIEditKey::Left},      {XK_Right, XK_KP_Right, UIEditKey::Right}, {XK_Up, XK_KP_Up, UIEditKey::Up},
                {XK_Down, XK_KP_Down, UIEditKey::Down},      {XK_Home, XK_KP_Home, UIEditKey::Home},    {XK_End, XK_KP_End, UIEditKey::End},
                {XK_Delete, XK_KP_Delete, UIEditKey::Delete}};
    for (const auto& one : keys)
        if (key == one.key || key == one.onPad) return one.means;
    return std::nullopt;
}

void PhoneWindow::handleKey(XKeyEvent& event) {
    char bytes[64];
    KeySym key = NoSymbol;
    Status status = 0;
    const int length = input_ ? Xutf8LookupString(input_, &event, bytes, sizeof bytes, &key, &status)
                              : XLookupString(&event, bytes, sizeof bytes, &key, nullptr);
    const std::string text(bytes, status == XBufferOverflow ? 0 : size_t(length));
    const bool isPrintable = !text.empty() && uint8_t(text[0]) >= ' ' && text[0] != '\x7f' && isValidUtf8(text);
    if (key == XK_Escape)
        goBack();
    else if (key == XK_F2)
        screen_.rotate(isLandscape(screen_.orientation()) ? UIInterfaceOrientationPortrait : UIInterfaceOrientationLandscapeRight);
    else if (key == XK_Return || key == XK_KP_Enter)
        UIKeyboard::current().type("\n");
    else if (key == XK_BackSpace)
        UIKeyboard::current().type("\b");
    else if (const auto pressed = editKey(key))
        UIKeyboard::current().press(*pressed);
    else if (const auto typedIn = UIResponder::firstResponder(); typedIn && event.state & ControlMask && (key == XK_a || key == XK_A))
        typedIn->selectAll(nullptr);
    else if (isPrintable)
        UIKeyboard::current().type(text);
}

/// First out of the text that is being written. A screen that knows no way back has a button for it.
void PhoneWindow::goBack() {
    if (UIKeyboard::current().isVisible() && UIResponder::firstResponder()->resignFirstResponder()) return;
    if (UIScreenReader::current().performEscape()) return;
    const auto elements = UIScreenReader::current().elements();
    const auto leadsBack = std::find_if(elements.begin(), elements.end(), [](const UIAccessibility::Element& element) {
        const std::string label = element->accessibilityLabel().value_or("");
        return label == "Close" || label == "Cancel" || label == "Done";
    });
    if (leadsBack == elements.end()) return;
    finger_->press((*leadsBack)->accessibilityFrame().center());
    finger_->release();
}

// Out

void PhoneWindow::scheduleFrame() {
    if (std::exchange(isFrameDue_, true)) return;
    const double wait = lastFrameAt_ + seconds(CADisplayLink::frame) - CACurrentMediaTime();
    mainQueue()->after(durationFromSeconds(std::max(wait, 0.0)), weakly(this, [this] { drawFrame(); }));
}

void PhoneWindow::drawFrame() {
    if (isDisplayGone_) return;
    isFrameDue_ = false;
    lastFrameAt_ = CACurrentMediaTime();
    std::vector<CGRect> parts = screen_.draw();
    fitScreen();
    if (std::exchange(isExposed_, false)) parts = {screen_.bounds()};
    for (const CGRect& part : parts) show(part);
    readEvents();
}

void PhoneWindow::show(const CGRect& part) {
    const CGContext::Pixels sheet = screen_.pixels();
    const CGRect touched(corner_.x + part.x * zoom_, corner_.y + part.y * zoom_, part.width * zoom_, part.height * zoom_);
    const CGRect place =
        touched.insetBy({-1, -1, -1, -1}).integral().intersection({{}, windowSize_});  // pixels blend with their neighbours
    if (place.isEmpty()) return;
    const int left = int(place.x), top = int(place.y), width = int(place.width), height = int(place.height);
    std::vector<uint32_t> pixels(size_t(width * height));
    const auto surface = [](const uint32_t* first, int width, int height) {
        return cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(first)), CAIRO_FORMAT_RGB24,
                                                   width, height, width * 4);
    };
    cairo_surface_t *from = surface(sheet.first, sheet.width, sheet.height), *to = surface(pixels.data(), width, height);
    cairo_t* drawing = cairo_create(to);
    const double shrunkTo = zoom_ / screen_.scale();
    cairo_translate(drawing, corner_.x - left, corner_.y - top);
    cairo_rectangle(drawing, 0, 0, size_.width * zoom_, size_.height * zoom_);
    cairo_scale(drawing, shrunkTo, shrunkTo);
    cairo_set_source_surface(drawing, from, 0, 0);
    cairo_pattern_set_extend(cairo_get_source(drawing), CAIRO_EXTEND_PAD);
    cairo_pattern_set_filter(cairo_get_source(drawing), shrunkTo < 0.5 ? CAIRO_FILTER_GOOD : CAIRO_FILTER_BILINEAR);
    cairo_fill(drawing);
    cairo_destroy(drawing);
    cairo_surface_destroy(to);
    cairo_surface_destroy(from);

    const int number = DefaultScreen(display_);
    XImage* image = XCreateImage(display_, DefaultVisual(display_, number), 24, ZPixmap, 0, reinterpret_cast<char*>(pixels.data()),
                                 unsigned(width), unsigned(height), 32, width * 4);
    if (!image) return;
    XPutImage(display_, window_, DefaultGC(display_, number), image, 0, 0, left, top, unsigned(width), unsigned(height));
    image->data = nullptr;  // not the library's to free
    XDestroyImage(image);
}

}  // namespace

Result<> openPhoneWindow(Job whenClosed) {
    livesOn(mainQueue());
    const std::string name = XDisplayName(nullptr);
    const auto refused = [](const std::string& why) { return NSError("PhoneWindow", 1, {{NSError::localizedDescriptionKey, why}}); };
    if (name.empty()) return refused("there is no display");
    Display* display = XOpenDisplay(nullptr);
    if (!display) return refused("the display " + name + " doesn't answer, or refuses this user");
    const int number = DefaultScreen(display);
    const bool takesOurPixels = DefaultDepth(display, number) == 24 && DefaultVisual(display, number)->red_mask == 0xff0000;
    if (!takesOurPixels) {
        XCloseDisplay(display);
        return refused("the display " + name + " doesn't show colours of 24 bits");
    }
    Process::current().hold(make<PhoneWindow>(display, std::move(whenClosed)));
    return {};
}

}  // namespace dulm
