#pragma once
#include "ui/framework/base/pictures.h"

namespace dulm {

inline constexpr const char* kJEUApplicationDidReceiveMemoryWarning = "kJEUApplicationDidReceiveMemoryWarning";

/// Names a picture instead of holding it. The last twenty that were asked for are kept, until memory runs short. A value that any
/// thread may use.
class JEUImageReference {
public:
    using Loader = std::shared_ptr<VRNResourceLoader>;
    JEUImageReference(std::string fileName, const UIEdgeInsets& capInsets, Loader loader)
        : fileName_(std::move(fileName)), capInsets_(capInsets), loader_(std::move(loader)) {}
    static JEUImageReference referenceWithName(std::string name, const UIEdgeInsets& capInsets = {}) {
        return {std::move(name), capInsets, searchPictures()};
    }
    static JEUImageReference referenceWithName(std::string name, Loader loader) { return {std::move(name), {}, std::move(loader)}; }
    JEUImageReference referenceWithLoader(Loader loader) const { return {fileName_, capInsets_, std::move(loader)}; }

    std::shared_ptr<UIImage> image() const;  // null when there is no such file
    static VRNLRUCache& cache();

    const std::string& fileName() const { return fileName_; }
    const UIEdgeInsets& capInsets() const { return capInsets_; }
    const Loader& loader() const { return loader_; }
    friend bool operator==(const JEUImageReference& a, const JEUImageReference& b) {
        return a.loader_ && a.loader_ == b.loader_ && a.fileName_ == b.fileName_ && a.capInsets_ == b.capInsets_;
    }

private:
    std::string fileName_;
    UIEdgeInsets capInsets_;
    Loader loader_;
};

}  // namespace dulm
