// The simulated services as a program.

#include "simulator/services/services.h"

#include <array>

#include "foundation/config/signature_store.h"
#include "foundation/config/testing/signed_config.h"
#include "platform/base/encoding.h"
#include "platform/sockets/machine_network.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/air.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/url/server/http_server.h"
#include "simulator/command/program.h"
#include "simulator/services/speech_server.h"
#include "simulator/services/static_files.h"

namespace dulm {

constexpr size_t largestRequest = 64 << 20;

/// What phones trust services by: the same as last time, for those that are running. It lies where all meet, as the services of another
/// home may have answered then, and at home, as that place may go with the user's session.
class KeptKey {
public:
    explicit KeptKey(const std::string& name)
        : paths_{pathAppending(airOfThisUser().valueOr(""), name), pathAppending(NSFileManager::defaultManager().libraryFolder(), name)} {}

    std::string read() const {
        for (const std::string& path : paths_)
            if (const auto kept = NSFileManager::defaultManager().read(path)) return kept->string();
        return "";
    }
    void write(const std::string& key) const {
        for (const std::string& path : paths_)
            if (const auto written = NSFileManager::defaultManager().write(Data(key), path); !written)
                say("a key isn't kept: " + written.error().localizedDescription());
    }

private:
    const std::array<std::string, 2> paths_;
};

static CertificateAuthority authorityOfServices() {
    const KeptKey key("authority.pem");
    const auto kept = CertificateAuthority::fromKept(key.read());
    const CertificateAuthority authority = kept ? *kept : CertificateAuthority();
    key.write(authority.kept());
    return authority;
}

static SignedConfig makerOfConfiguration() {
    const KeptKey key("configuration.key");
    SignedConfig maker(key.read());
    key.write(maker.keptKey());
    return maker;
}

struct RunningServices : NSObject {
    services::Services all{&NSUserDefaults::standardUserDefaults()};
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

static void beginToAnswer() {
    if (!occupyAir()) {
        const bool haveOthersOnlyBegun = noteOf("services").isNull();  // our phone couldn't find them yet
        if (haveOthersOnlyBegun) return void(mainQueue()->after(100ms, beginToAnswer));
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
    NSNotificationCenter::defaultCenter().addObserver(&running, somethingLeftTheAir, nullptr, [note](auto&) {
        if (noteOf("services").isNull() && occupyAir()) leaveNote("services", note);
    });
    say(servicesAreAnswering);
}

int runServices(const Options& options) {
    return runProgram("services", options, [] {
        if (!occupyHome()) return endProgram(1);
        beginToAnswer();
    });
}

}  // namespace dulm
