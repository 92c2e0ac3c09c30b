#include <cstdio>
#include <map>

#include "platform/base/terminal.h"
#include "platform/storage/file_manager.h"
#include "platform/system/process_info.h"
#include "simulator/command/program.h"
#include "simulator/gallery/gallery.h"

static const char* usage = R"(dulm: the phone side of a smartwatch

  dulm              the phone and, beside it, a simulated watch and simulated web services
  dulm phone        only the phone
  dulm watch        only the simulated watch
  dulm services     only the simulated services; start them before the phone
  dulm gallery      all that screens are made of, in a window

  --once            takes a tour through all that the phone does and ends, with status 0 if all of it worked;
                    its files go again
  --home FOLDER     keeps all files there, and has a watch and services of its own
  --join FOLDER     shares the watch and the services of that other home
  --watch NAME      pairs that watch where there is no display to pick one from
  --track FILE      moves the phone along that GPX track, in place of a short walk
  --log             shows the phone's log, too
  --screenshot FOLDER
                    takes the tour, and keeps a picture of every screen on the way and of the gallery
)";

static bool keepPicturesOfGallery(const std::string& folder) {
    const auto saved = dulm::saveGallery(dulm::pathAppending(folder, "gallery"));
    if (!saved) dulm::say(folder + ": " + saved.error().localizedDescription());
    return bool(saved);
}

static int refuse(const std::string& why) {
    std::fprintf(stderr, "dulm: %s; --help tells what it can do\n", dulm::forTerminal(why).c_str());
    return 2;
}

int main(int count, char** arguments) {
    dulm::Options options;
    std::string part;
    const std::map<std::string, std::optional<std::string>*> named{{"--home", &options.home},
                                                                   {"--join", &options.join},
                                                                   {"--watch", &options.watch},
                                                                   {"--track", &options.track},
                                                                   {"--screenshot", &options.screenshots}};
    for (int i = 1; i < count; ++i) {
        const std::string word = arguments[i];
        if (word == "--once") {
            options.once = true;
        } else if (word == "--log") {
            options.log = true;
        } else if (const auto option = named.find(word); option != named.end()) {
            if (++i == count || !*arguments[i]) return refuse(word + " needs a name after it");
            *option->second = arguments[i];
        } else if (part.empty() && (word == "phone" || word == "watch" || word == "services" || word == "gallery")) {
            part = word;
        } else if (word == "--help") {
            std::fputs(usage, stdout);
            return 0;
        } else {
            return refuse("there is no \"" + word + '"');
        }
    }
    if (options.screenshots) options.once = true;
    if (!options.join && part.empty()) options.join = options.home;
    dulm::chooseAir(options.join);
    if (!options.home && (part == "watch" || part == "services")) options.home = dulm::userHome() + "/.cache/dulm-" + part;
    if (part == "phone") return dulm::runPhone(options);
    if (part == "watch") return dulm::runWatch(options);
    if (part == "services") return dulm::runServices(options);
    if (options.screenshots && !keepPicturesOfGallery(*options.screenshots)) return 1;
    if (part == "gallery") return options.screenshots ? 0 : dulm::runGallery(options);
    return dulm::runBoth(options);
}
