#include <cstdio>

#include "simulator/command/program.h"
#include "simulator/gallery/gallery.h"

static const char* usage = R"(dulm: the phone side of a smartwatch

  dulm              the phone and, beside it, a simulated watch and simulated web services
  dulm phone        only the phone
  dulm watch        only the simulated watch
  dulm services     only the simulated services; start them before the phone

  --once            takes a tour through all that the phone does and ends, with status 0 if all of it worked
  --home FOLDER     keeps all files there
  --track FILE      moves the phone along that GPX track, in place of a short walk
  --log             shows the phone's log, too

  --screenshot FILE writes a picture of everything that screens are made of, as PNG, and ends
)";

static int screenshot(const std::string& file) {
    const auto saved = dulm::saveGallery(file);
    if (!saved) dulm::say(file + ": " + saved.error().localizedDescription());
    return saved ? 0 : 1;
}

static int explain(bool wasAsked) {
    std::fputs(usage, wasAsked ? stdout : stderr);
    return wasAsked ? 0 : 2;
}

int main(int count, char** arguments) {
    dulm::Options options;
    std::string part;
    bool showLog = false;
    for (int i = 1; i < count; ++i) {
        const std::string word = arguments[i];
        if (word == "--once")
            options.once = true;
        else if (word == "--log")
            showLog = true;
        else if (word == "--home" && i + 1 < count)
            options.home = arguments[++i];
        else if (word == "--track" && i + 1 < count)
            options.track = arguments[++i];
        else if (word == "--screenshot" && i + 1 < count)
            return screenshot(arguments[++i]);
        else if (part.empty() && (word == "phone" || word == "watch" || word == "services"))
            part = word;
        else
            return explain(word == "--help");
    }
    if (part == "phone") return dulm::runPhone(options);
    if (part == "watch") return dulm::runWatch(options);
    if (part == "services") return dulm::runServices(options);
    return dulm::runBoth(options, showLog);
}
