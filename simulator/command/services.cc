// The simulated services as a program.

#include "simulator/services/services.h"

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

int runServices(const Options& options) {
    return runProgram("services", {.home = options.home}, [] {
        if (!occupyHome()) return endProgram(1);
        auto& running = shared<RunningServices>();
        running.all.onEvent = say;
        putSampleFiles(running.all.get<services::StaticFiles>().service);
        const Dictionary note{{"http", running.plain.port()},
                              {"https", running.secure.port()},
                              {"speechStream", running.speech->ports().stream},
                              {"speechWeb", running.speech->ports().web},
                              {"authority", running.authority.certificate()}};
        if (!leaveNote("services", note)) return endProgram(1);
        say(format("%@, at port %d", servicesAreAnswering, running.secure.port()));
    });
}

}  // namespace dulm
