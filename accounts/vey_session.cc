#include "accounts/vey_session.h"

#include "platform/base/encoding.h"
#include "platform/dispatch/engine.h"

namespace dulm {

constexpr Duration veySessionLifetime = 7 * 24h;
constexpr int veySessionSpreadMinutes = 48 * 60;  // either way, so that its end tells nothing of its beginning
constexpr const char* veySessionIdKey = "kQuembaVeySessionId";
constexpr const char* veySessionExpirationKey = "kQuembaVeySessionExpiration";

JEUVeySession JEUVeySession::session() {
    const int minutes = int(randomBelow(2 * veySessionSpreadMinutes + 1)) - veySessionSpreadMinutes;
    return {makeUUID(), Date::now() + seconds(veySessionLifetime + minutes * 1min)};
}

std::optional<JEUVeySession> JEUVeySession::sessionFromDictionary(const Value& dictionary) {
    const auto* id = dictionary[veySessionIdKey].getIf<std::string>();
    const double expiration = dictionary[veySessionExpirationKey].real();
    if (!id || expiration <= 0) return std::nullopt;
    const JEUVeySession session{*id, Date::since1970(expiration)};
    // It would last until then.
    const bool wasClockWrong = session.expirationDate.sinceNow() > seconds(veySessionLifetime + veySessionSpreadMinutes * 1min);
    return wasClockWrong ? std::nullopt : std::optional(session);
}

Dictionary JEUVeySession::dictionaryRepresentation() const {
    return {{veySessionIdKey, sessionId}, {veySessionExpirationKey, expirationDate.since1970()}};
}

}  // namespace dulm
