#pragma once

namespace dulm {

/// While a web page borrows the shared jar for cookies of its own, what the disk has of them stays as it was: a program that dies
/// meanwhile finds its own cookies again. Any thread.
void lendSharedCookies();
void takeSharedCookiesBack();
bool areSharedCookiesLent();

}  // namespace dulm
