#pragma once

namespace dulm {

/// The phone has no browser, dialler or mail program. In their place this is posted on the main thread, with the "url" that one of them
/// would show now.
inline constexpr const char* OtherApplicationDidOpenURLNotification = "OtherApplicationDidOpenURLNotification";

}  // namespace dulm
