#pragma once
#include "messages/actions/action_v2.proto.h"
#include "messages/actions/fobrel.proto.h"
#include "messages/actions/modular_action.proto.h"
#include "messages/actions/pirnade_structured_response.proto.h"
#include "messages/assistant/card_metadata.proto.h"

namespace dulm {

// What the user wants done comes with the search's answer as an action, whose kind is an extension. Null where it isn't there.

inline auto jeu_addReminderAction(const OBRActionV2& action) {
    return action.getExistingExtension(OBRAddReminderAction::addReminderAction());
}
inline auto jeu_modularAction(const OBRActionV2& action) { return action.getExistingExtension(OBRModularAction::modularAction()); }
inline auto jeu_agendaAction(const OBRActionV2& action) { return action.getExistingExtension(OBRAgendaAction::agendaAction()); }
inline auto jeu_httpExecutionInfo(const OBRExecutionInfo& info) { return info.getExistingExtension(OBRHttpExecutionInfo::httpInfo()); }
std::shared_ptr<OBRActionV2> jeu_firstActionV2(const OBRFobrel& answer);

std::shared_ptr<OBRPirnadeLocalResult> jeu_firstReminderLocation(const OBRAddReminderAction& reminder);
void jeu_setReminderLocation(OBRAddReminderAction& reminder,
                             const std::shared_ptr<OBRPirnadeLocalResult>& location);  // its only one, or none

/// An answer of the search, with what is known of its card. A value: it keeps copies of both, and either may be null.
struct JEUSearchAction {
    JEUSearchAction(const std::shared_ptr<const OBRFobrel>& fobrel, const std::shared_ptr<const messages::CardMetadata>& cardMetadata)
        : fobrel(fobrel ? copyOf(*fobrel) : nullptr), cardMetadata(cardMetadata ? copyOf(*cardMetadata) : nullptr) {}
    std::shared_ptr<const OBRFobrel> fobrel;
    std::shared_ptr<const messages::CardMetadata> cardMetadata;
};

}  // namespace dulm
