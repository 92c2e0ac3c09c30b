#include "simulator/services/tag_pixels.h"

namespace dulm::services {

ServerAnswer TagPixels::answer(const Request& request) {
    const bool isFromTagManager = request.fields.value("User-Agent").value_or("").starts_with("QuembaTagManager/");
    if (request.method != "GET" || !isFromTagManager) return textAnswer(400, "That is no pixel.");
    received_.push_back(Dictionary(request.query.begin(), request.query.end()));
    say("a tag's pixel has arrived");
    return {.status = 204};
}

}  // namespace dulm::services
