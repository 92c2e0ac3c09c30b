// The simulated services as a program.

#include "simulator/services/services.h"

#include "foundation/config/signature_store.h"
#include "foundation/config/testing/signed_config.h"
#include "platform/base/encoding.h"
#include "platform/sockets/machine_network.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/url/server/http_server.h"
#include "simulator/command/program.h"
#include "simulator/services/speech_server.h"
#include "simulator/services/static_files.h"

namespace dulm {

constexpr size_t largestRequest = 64 << 20;

/// The same as last time, so that a running phone goes on trusting it.
static CertificateAuthority authorityOfServices() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.libraryFolder(), "authority.pem");
    if (const auto kept = CertificateAuthority::fromKept(files.read(path).valueOr(Data()).string())) return *kept;
    const CertificateAuthority made;
    if (const auto written = files.write(Data(made.kept()), path); !written)
        say("the authority isn't kept: " + written.error().localizedDescription());
    return made;
}

/// Its key is the same as last time, too.
static SignedConfig makerOfConfiguration() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.libraryFolder(), "configuration.key");
    SignedConfig maker(files.read(path).valueOr(Data()).string());
    if (const auto written = files.write(Data(maker.keptKey()), path); !written)
        say("the key for configuration isn't kept: " + written.error().localizedDescription());
    return maker;
}

struct RunningServices : NSObject {
    services::Services all;
    const Value before = noteOf("services");
    const CertificateAuthority authority = authorityOfServices();
    const ServerHandler handler = [this](const ServerRequest& request) { return all.answer(request); };
    const HTTPServer plain{handler, {.port = uint16_t(before["http"].int64()), .mostKept = largestRequest}};
    const HTTPServer secure{handler, {.authority = authority, .port = uint16_t(before["https"].int64()), .mostKept = largestRequest}};
    const std::shared_ptr<services::SpeechServer> speech = make<services::SpeechServer>(
        all, authority, services::SpeechServer::Ports{uint16_t(before["speechStream"].int64()), uint16_t(before["speechWeb"].int64())});
};

static void putSampleFiles(services::StaticFiles& files) {
    const auto picture = NSFileManager::defaultManager().read(NSBundle::mainBundle().resourcePath + "/Simulator/sun.png");
    if (picture) files.put("/pictures/sun.png", picture->string(), "image/png");
}

/// As new as the sample was changed last.
static void publishConfiguration(SignedConfig& maker, services::StaticFiles& files) {
    const auto& program = NSBundle::mainBundle();
    const auto path = program.pathForResource("Simulator/Flags", "plist");
    const auto attributes = NSFileManager::defaultManager().attributes(path.value_or(""));
    if (!attributes) return say("there is no configuration to publish: " + attributes.error().localizedDescription());
    maker.publish("Flags.plist", std::to_string(int64_t(attributes->modified.since1970())), program.propertyList("Simulator/Flags"));
    const XNResourceSignatureStoreDescriptor manifest("manifest.plist");
    const std::string folder = parentOfPath(NSURL::fromString(manifest.updateURL()).path());
    for (const auto& [name, bytes] : maker.files) files.put(pathAppending(folder, name), bytes);
}

int runServices(const Options& options) {
    return runProgram("services", {.home = options.home}, [] {
        if (!occupyHome()) return endProgram(1);
        if (!occupyAir()) {
            say(std::string(servicesAreAnswering) + " already, beside another phone; these aren't needed");
            return endProgram(0);
        }
        Network::setCurrent(make<OwnNetwork>());
        auto& running = shared<RunningServices>();
        running.all.onEvent = say;
        putSampleFiles(running.all.get<services::StaticFiles>().service);
        SignedConfig maker = makerOfConfiguration();
        publishConfiguration(maker, running.all.get<services::StaticFiles>().service);
        const Dictionary note{{"http", running.plain.port()},
                              {"https", running.secure.port()},
                              {"speechStream", running.speech->ports().stream},
                              {"speechWeb", running.speech->ports().web},
                              {"authority", running.authority.certificate()},
                              {"configuration", base64FromBytes(maker.certificate())}};
        if (!leaveNote("services", note)) return endProgram(1);
        say(servicesAreAnswering);
    });
}

}  // namespace dulm
