/*
 * Builds container replies when they are published or offered, and keeps them by id in two tables,
 * one for published versions and one for previews. A request picks the table, then the id, and
 * must show the authorization stored there. Only then is its fingerprint compared, to decide
 * between the full reply and a short one.
 */
#include "simulator/services/tag_containers.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/system/security.h"
#include "simulator/services/container_writer.h"

namespace dulm::services {

static std::shared_ptr<TAGPResource> containerOfTheApplication() {
    ContainerWriter container("1");
    container.addMacro("version", "_ctv");
    container.addMacro("action", "_v", {{"name", "action"}});
    container.addMacro("application", "_av");
    // The macros are referred to by name, so these names must match those added above.
    const Dictionary parameters{{"action", ContainerWriter::macro("action")}, {"app", ContainerWriter::macro("application")}};
    const int32_t pixel =
        container.addTag("_img", {{"url", hosts::https(hosts::tagManager, "/pixel")}, {"additional_params", Array{parameters}}});
    // Both events fire the same tag, by the number that addTag gave it.
    container.fireOn("App Launched", pixel);
    container.fireOn("App First Launched", pixel);
    return container.resource;
}

static std::shared_ptr<TAGPSupplementedResource> containerReply(std::shared_ptr<TAGPResource> resource,
                                                                const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals) {
    auto reply = make<TAGPSupplementedResource>();
    reply->setResource(std::move(resource));
    reply->setSupplementalArray(supplementals);
    // The hash covers the reply before its fingerprint is set, so equal content gives an equal
    // fingerprint. Eight bytes of it make sixteen hex digits.
    reply->setFingerprint(lowercaseHex(sha1(reply->data().view()).substr(0, 8)));
    return reply;
}

TagContainers::TagContainers(Services& all) : Service(all, "containers") { publish(applicationContainerId, containerOfTheApplication()); }

void TagContainers::publish(const std::string& id, std::shared_ptr<TAGPResource> resource,
                            const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals) {
    published_[id] = {containerReply(std::move(resource), supplementals), ""};
}

void TagContainers::offerPreview(const std::string& id, std::shared_ptr<TAGPResource> resource, const std::string& authorization) {
    previews_[id] = {containerReply(std::move(resource), {}), authorization};
}

bool TagContainers::serves(const Request& request) const { return request.host == hosts::tagManager && request.path == "/r"; }

ServerAnswer TagContainers::answer(const Request& request) {
    Parameters query = request.query;
    if (request.method != "GET" || !query["v"].starts_with("i")) return textAnswer(400, "Which runtime is asking?");
    // The parameter's presence alone selects the previews. An id that is missing there gives 404,
    // even if it is published.
    const auto& versions = query.contains("bvk_preview") ? previews_ : published_;
    const auto found = versions.find(query["id"]);
    if (found == versions.end()) return textAnswer(404, "No such container.");
    if (query["bvk_auth"] != found->second.authorization) return textAnswer(403, "That code admits to no preview.");

    auto reply = found->second.reply;
    // An asker who already has this version gets a fresh reply that holds only the fingerprint.
    // The stored one is shared by later requests and must stay whole.
    if (query["pv"] == reply->fingerprint()) {
        ++timesUnchanged_;
        reply = make<TAGPSupplementedResource>();
        reply->setFingerprint(query["pv"]);
    } else {
        ++timesSent_;
    }
    return textAnswer(200, reply->data().string(), "application/octet-stream");
}

}  // namespace dulm::services
