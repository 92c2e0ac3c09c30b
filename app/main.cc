/*
 * Turns the command line into Options and a choice of phone, watch or both, then hands over to the
 * matching run function, whose result becomes the exit status. Words are read from left to right,
 * and the first one that doesn't fit ends the program with the usage text.
 */
#include <cstdio>

#include "app/program.h"

static const char* usage = R"(dulm: the phone side of a smartwatch

  dulm              the phone and, beside it, a simulated watch
  dulm phone        only the phone
  dulm watch        only the simulated watch

  --once            ends after the first complete exchange, with status 0 if there was one
  --home FOLDER     keeps all files there
  --log             shows the phone's log, too

  --screenshot FILE writes a picture of everything that screens are made of, as PNG, and ends
)";

int main(int count, char** arguments) {
    dulm::Options options;
    std::string part;
    bool showLog = false;
    for (int i = 1; i < count; ++i) {
        const std::string word = arguments[i];
        // An option with a value counts only when another word follows: a final "--home" ends in
        // the usage text with status 2, and so does a second part, as in "phone watch".
        // "--screenshot" returns at once, without reading the words after it.
        if (word == "--once")
            options.once = true;
        else if (word == "--log")
            showLog = true;
        else if (word == "--home" && i + 1 < count)
            options.home = arguments[++i];
        else if (word == "--screenshot" && i + 1 < count)
            return dulm::saveGallery(arguments[++i]);
        else if (part.empty() && (word == "phone" || word == "watch"))
            part = word;
        else
            return std::fputs(usage, word == "--help" ? stdout : stderr), word == "--help" ? 0 : 2;
    }
    if (part == "phone") return dulm::runPhone(options);
    if (part == "watch") return dulm::runWatch(options);
    return dulm::runBoth(options, showLog);
}
