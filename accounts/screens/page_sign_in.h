#pragma once
#include "accounts/screens/auth_interface_delegate.h"
#include "platform/url/url.h"

namespace dulm {

/// One page's sign-in, for both kinds of web view: a response of the maker's, with these arguments, has asked who its visitor is.
///
///     account ───────────→ one-time token ─┬→ an address that signs the web view in, and leads on to the page
///     guest → is asked ─┬→ the same        └→ none: the page is for a stranger
///                       └→ stays one: none
///
/// Whoever is current when the answer comes is signed in, and nobody else: a token that comes for one who has gone is thrown away, and one
/// for the next is asked for. Any thread; `load` is called once, on the main thread, and always later.
void signInToPage(const std::string& args, std::weak_ptr<JEUAuthInterfaceDelegate> screens, std::function<void(const NSURL& url)> load);

}  // namespace dulm
