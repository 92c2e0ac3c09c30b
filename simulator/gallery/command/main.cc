// Pictures of the gallery, for whoever works on widgets and doesn't want to build the whole program.

#include <cstdio>

#include "simulator/gallery/gallery.h"

int main(int count, char** arguments) {
    if (count < 2 || arguments[1][0] == '-') {
        std::fputs("gallery FOLDER [--tablet] [--right-to-left] [PAGE...]    writes a picture of each page, and of each of its scenes\n",
                   stderr);
        return 2;
    }
    std::vector<std::string> pages(arguments + 2, arguments + count);
    const dulm::GalleryDevice device{std::erase(pages, "--tablet") > 0, std::erase(pages, "--right-to-left") > 0};
    const auto saved = dulm::saveGallery(arguments[1], device, pages);
    if (!saved) std::fprintf(stderr, "%s\n", saved.error().localizedDescription().c_str());
    return saved ? 0 : 1;
}
