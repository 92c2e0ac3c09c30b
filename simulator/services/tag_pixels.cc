/*
 * Records the query parameters of each GET and answers 204, a success without a body.
 */
#include "simulator/services/tag_pixels.h"

namespace dulm::services {

ServerAnswer TagPixels::answer(const Request& request) {
    if (request.method != "GET") return textAnswer(400, "That is no pixel.");
    received_.push_back(Dictionary(request.query.begin(), request.query.end()));
    return {.status = 204};
}

}  // namespace dulm::services
