#pragma once
#include "platform/system/telephony.h"

namespace dulm {

/// The codes of whoever's card is in the phone, asked afresh each time; empty without a card. For any thread.
struct ULRCarrierInfo {
    static std::string isoCountryCode() { return carrier().isoCountryCode; }
    static std::string mobileCountryCode() { return carrier().mobileCountryCode; }
    static std::string mobileNetworkCode() { return carrier().mobileNetworkCode; }

private:
    static CTCarrier carrier() { return make<CTTelephonyNetworkInfo>()->subscriberCellularProvider().value_or(CTCarrier{"", "", "", ""}); }
};

}  // namespace dulm
