// Pictures of the gallery, for whoever works on widgets and doesn't want to build the whole program.

#include <cstdio>

#include "simulator/gallery/gallery.h"

int main(int count, char** arguments) {
    if (count < 2 || arguments[1][0] == '-') {
        std::fputs("gallery FOLDER [--tablet] [PAGE...]    writes a picture of each page, and of each of its scenes\n", stderr);
        return 2;
    }
    std::vector<std::string> pages(arguments + 2, arguments + count);
    const bool onTablet = std::erase(pages, "--tablet") > 0;
    const auto saved = dulm::saveGallery(arguments[1], onTablet, pages);
    if (!saved) std::fprintf(stderr, "%s\n", saved.error().localizedDescription().c_str());
    return saved ? 0 : 1;
}
