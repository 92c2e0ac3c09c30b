#include "voice/relay/voice_actions.h"

namespace dulm {

std::shared_ptr<OBRActionV2> jeu_firstActionV2(const OBRFobrel& answer) {
    return answer.actionV2Array().empty() ? nullptr : answer.actionV2Array()[0];
}

std::shared_ptr<OBRPirnadeLocalResult> jeu_firstReminderLocation(const OBRAddReminderAction& reminder) {
    const auto lists = reminder.locationTrigger()->localResultCandidateListArray();
    if (lists.empty() || lists[0]->candidateLocalResultArray().empty()) return nullptr;
    return lists[0]->candidateLocalResultArray()[0];
}

void jeu_setReminderLocation(OBRAddReminderAction& reminder, const std::shared_ptr<OBRPirnadeLocalResult>& location) {
    const auto lists = reminder.locationTrigger()->localResultCandidateListArray();
    lists.removeAll();
    if (!location) return;
    const auto list = make<OBRLocalResultCandidateList>();
    list->candidateLocalResultArray().add(location);
    lists.add(list);
}

}  // namespace dulm
