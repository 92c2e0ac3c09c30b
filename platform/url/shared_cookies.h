#pragma once

namespace dulm {

class NSHTTPCookie;

/// While a web page borrows the shared jar for cookies of its own, what the disk has of them stays as it was: a program that dies
/// meanwhile finds its own cookies again. Any thread.
void lendSharedCookies();
void takeSharedCookiesBack();
bool areSharedCookiesLent();

/// Whether it was set over plain http, where anybody in the same network may have answered. So it goes back only there, and no jar keeps it
/// any longer than the phone stays in the network.
bool isInTheClear(const NSHTTPCookie& cookie);

}  // namespace dulm
