#include "simulator/window/phone_window.h"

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

constexpr double mostOfDisplay = 0.92;  // of its height

/// The mean of a square of pixels.
uint32_t meanOf(const uint32_t* corner, int stride, int side) {
    uint32_t red = 0, green = 0, blue = 0;
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const uint32_t pixel = corner[y * stride + x];
            red += pixel >> 16 & 255;
            green += pixel >> 8 & 255;
            blue += pixel & 255;
        }
    const auto count = uint32_t(side * side);
    return red / count << 16 | green / count << 8 | blue / count;
}

class PhoneWindow : public NSObject {
public:
    PhoneWindow(Display* display, Job whenClosed) : display_(display), whenClosed_(std::move(whenClosed)) {}
    ~PhoneWindow() override;

protected:
    void didMake() override;

private:
    void create();
    void fitScreen();
    void readEvents();
    void handle(XEvent& event);
    void handleButton(const XButtonEvent& event);
    void handleKey(XKeyEvent& event);
    void scheduleFrame();
    void drawFrame();
    void show(const CGRect& part);
    double pixelsPerPoint() const { return screen_.scale() / shrink_; }
    CGPoint pointAt(int x, int y) const { return {x / pixelsPerPoint(), y / pixelsPerPoint()}; }

    Display* const display_;
    const Job whenClosed_;
    UIScreen& screen_ = UIScreen::mainScreen();
    const std::shared_ptr<MouseFinger> finger_ = make<MouseFinger>();
    Window window_ = 0;
    Atom closeMessage_ = 0;
    XIM inputMethod_ = nullptr;
    XIC input_ = nullptr;
    std::shared_ptr<DescriptorWatch> watch_;
    int shrink_ = 1;  // how many of the phone's pixels lie side by side in one of the window's
    CGSize size_;     // in points
    bool isFrameDue_ = false, isExposed_ = false;
    double lastFrameAt_ = 0;
};

void PhoneWindow::didMake() {
    const double tallest = mostOfDisplay * DisplayHeight(display_, DefaultScreen(display_));
    const double height = UIDevice::current().screenHeight * screen_.scale();
    shrink_ = int(std::min(std::ceil(height / tallest), screen_.scale()));
    create();
    watch_ = mainQueue()->whenReadable(ConnectionNumber(display_), weakly(this, [this] { readEvents(); }));
    screen_.whenChanged(this, [this] { scheduleFrame(); });
    readEvents();
}

PhoneWindow::~PhoneWindow() {
    watch_->invalidate();
    if (input_) XDestroyIC(input_);
    if (inputMethod_) XCloseIM(inputMethod_);
    XCloseDisplay(display_);
}

void PhoneWindow::create() {
    window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
    XStoreName(display_, window_, "Dulm");
    XSelectInput(display_, window_, ExposureMask | ButtonPressMask | ButtonReleaseMask | Button1MotionMask | KeyPressMask);
    closeMessage_ = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(display_, window_, &closeMessage_, 1);
    inputMethod_ = XOpenIM(display_, nullptr, nullptr, nullptr);
    if (inputMethod_)
        input_ = XCreateIC(inputMethod_, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window_, nullptr);
    fitScreen();
    XMapWindow(display_, window_);
}

void PhoneWindow::fitScreen() {
    if (std::exchange(size_, screen_.bounds().size()) == screen_.bounds().size()) return;
    XSizeHints hints{};
    hints.flags = PMinSize | PMaxSize;
    hints.min_width = hints.max_width = int(size_.width * pixelsPerPoint());
    hints.min_height = hints.max_height = int(size_.height * pixelsPerPoint());
    XSetWMNormalHints(display_, window_, &hints);
    XResizeWindow(display_, window_, unsigned(hints.min_width), unsigned(hints.min_height));
}

// In

/// Also sends what waits to be sent. Any call of the library may read events ahead, so this comes after each batch of them.
void PhoneWindow::readEvents() {
    while (XPending(display_)) {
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

void PhoneWindow::handleKey(XKeyEvent& event) {
    char bytes[64];
    KeySym key = NoSymbol;
    Status status = 0;
    const int length = input_ ? Xutf8LookupString(input_, &event, bytes, sizeof bytes, &key, &status)
                              : XLookupString(&event, bytes, sizeof bytes, &key, nullptr);
    const std::string text(bytes, status == XBufferOverflow ? 0 : size_t(length));
    const bool isPrintable = !text.empty() && uint8_t(text[0]) >= ' ' && text[0] != '\x7f' && isValidUtf8(text);
    if (key == XK_Escape)
        UIScreenReader::current().performEscape();
    else if (key == XK_F2)
        screen_.rotate(isLandscape(screen_.orientation()) ? UIInterfaceOrientationPortrait : UIInterfaceOrientationLandscapeRight);
    else if (key == XK_Return || key == XK_KP_Enter)
        UIKeyboard::current().type("\n");
    else if (key == XK_BackSpace)
        UIKeyboard::current().type("\b");
    else if (isPrintable)
        UIKeyboard::current().type(text);
}

// Out

void PhoneWindow::scheduleFrame() {
    if (std::exchange(isFrameDue_, true)) return;
    const double wait = lastFrameAt_ + seconds(CADisplayLink::frame) - CACurrentMediaTime();
    mainQueue()->after(durationFromSeconds(std::max(wait, 0.0)), weakly(this, [this] { drawFrame(); }));
}

void PhoneWindow::drawFrame() {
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
    const double zoom = pixelsPerPoint();
    const CGRect all(0, 0, sheet.width / shrink_, sheet.height / shrink_);
    const CGRect place = CGRect(part.x * zoom, part.y * zoom, part.width * zoom, part.height * zoom).integral().intersection(all);
    if (place.isEmpty()) return;
    const int left = int(place.x), top = int(place.y), width = int(place.width), height = int(place.height);
    const uint32_t* rows = sheet.first + (top * sheet.width + left) * shrink_;
    std::vector<uint32_t> shrunk;
    if (shrink_ > 1) {
        shrunk.reserve(size_t(width * height));
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) shrunk.push_back(meanOf(rows + (y * sheet.width + x) * shrink_, sheet.width, shrink_));
        rows = shrunk.data();
    }
    const int number = DefaultScreen(display_), stride = shrink_ > 1 ? width : sheet.width;
    XImage* image = XCreateImage(display_, DefaultVisual(display_, number), 24, ZPixmap, 0,
                                 reinterpret_cast<char*>(const_cast<uint32_t*>(rows)), unsigned(width), unsigned(height), 32, stride * 4);
    if (!image) return;
    XPutImage(display_, window_, DefaultGC(display_, number), image, 0, 0, left, top, unsigned(width), unsigned(height));
    image->data = nullptr;  // not the library's to free
    XDestroyImage(image);
}

}  // namespace

bool openPhoneWindow(Job whenClosed) {
    livesOn(mainQueue());
    Display* display = XOpenDisplay(nullptr);
    if (!display) return false;
    const int number = DefaultScreen(display);
    const bool takesOurPixels = DefaultDepth(display, number) == 24 && DefaultVisual(display, number)->red_mask == 0xff0000;
    if (takesOurPixels)
        Process::current().hold(make<PhoneWindow>(display, std::move(whenClosed)));
    else
        XCloseDisplay(display);
    return takesOurPixels;
}

}  // namespace dulm
