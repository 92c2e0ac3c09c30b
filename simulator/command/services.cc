// The simulated services as a program, and how a phone finds them: by a note in the folder where the radio's sockets lie, too.

#include "simulator/services/services.h"

#include "platform/bluetooth/socket_radio.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/system/bundle.h"
#include "platform/system/network_settings.h"
#include "platform/url/server/http_server.h"
#include "simulator/command/program.h"
#include "simulator/services/static_files.h"

namespace dulm {

constexpr size_t largestRequest = 64 << 20;

static std::string noteOfServices() { return pathAppending(SocketRadio::defaultAir(), "services.json"); }

static Value readNoteOfServices() {
    const auto bytes = NSFileManager::defaultManager().read(noteOfServices());
    return bytes ? valueFromJsonData(*bytes).valueOr(Value()) : Value();
}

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
    const Value before = readNoteOfServices();
    const CertificateAuthority authority = authorityOfServices();
    const ServerHandler handler = [this](const ServerRequest& request) { return all.answer(request); };
    const HTTPServer plain{handler, {.port = uint16_t(before["http"].int64()), .mostKept = largestRequest}};
    const HTTPServer secure{handler, {.authority = authority, .port = uint16_t(before["https"].int64()), .mostKept = largestRequest}};
};

static void putSampleFiles(services::StaticFiles& files) {
    const auto picture = NSFileManager::defaultManager().read(NSBundle::mainBundle().resourcePath + "/Simulator/sun.png");
    if (picture) files.put("/pictures/sun.png", picture->string(), "image/png");
}

int runServices(const Options& options) {
    return runProgram("services", {.home = options.home}, [] {
        auto& running = shared<RunningServices>();
        running.all.onEvent = say;
        putSampleFiles(running.all.get<services::StaticFiles>().service);
        const Dictionary note{
            {"http", running.plain.port()}, {"https", running.secure.port()}, {"authority", running.authority.certificate()}};
        if (const auto written = NSFileManager::defaultManager().write(Data(*jsonFromValue(note)), noteOfServices()); !written) {
            say("no phone could find them: " + written.error().localizedDescription());
            return endProgram(1);
        }
        say(format("answering on this machine, at port %d", running.secure.port()));
    });
}

void leadPhoneToServices() {
    constexpr uint16_t nobodysPort = 1;  // without services their names are refused here, and never asked for elsewhere
    const Value note = readNoteOfServices();
    auto& settings = NetworkSettings::current();
    for (const auto& [scheme, port] : {std::pair("http", 80), std::pair("https", 443)})
        settings.lead("test", uint16_t(port), {"127.0.0.1", note[scheme].isNull() ? nobodysPort : uint16_t(note[scheme].int64())});
    if (!note["authority"].isNull()) settings.trustAuthority(note["authority"].string());
}

}  // namespace dulm
