#pragma once
#include <functional>

#include "platform/base/data.h"
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

namespace dulm {

class NSKeyedArchiver;
class NSKeyedUnarchiver;

/// An object that can be archived. It writes its fields under keys; a constructor reads them back and lives with missing
/// ones:
///
///     void encodeWithCoder(NSKeyedArchiver& coder) const override { coder.encodeObject(digest_, "digest"); }
///     explicit BXRAsset(NSKeyedUnarchiver& coder) : digest_(coder.decodeObject("digest").string()) {}
class NSCoding {
public:
    virtual ~NSCoding() = default;
    virtual void encodeWithCoder(NSKeyedArchiver& coder) const = 0;
    virtual std::string classNameForCoder() const { return Class(typeid(*this)).name(); }
};

class NSKeyedArchiverDelegate {
public:
    virtual ~NSKeyedArchiverDelegate() = default;
    /// What is to be written in the object's place; never null.
    virtual std::shared_ptr<NSObject> archiverWillEncodeObject(NSKeyedArchiver&, const std::shared_ptr<NSObject>& object) = 0;
};

/// Turns a value, with all objects in it, into bytes. An object that occurs twice is written once and comes back as one.
class NSKeyedArchiver {
public:
    static constexpr const char* rootKey = "root";  // of what `archivedData` was given
    static Result<Data> archivedData(const Value& root);

    NSKeyedArchiverDelegate* delegate = nullptr;  // outlives the writing

    /// Inside an object's `encodeWithCoder` a field of that object, else one at the top of the archive.
    void encodeObject(const Value& value, const std::string& key);
    /// The first thing that could not be archived is the error.
    Result<Data> finishEncoding();

private:
    Value form(const Value& value);
    int64_t add(const std::shared_ptr<NSObject>& object);
    void fail(const std::string& what);

    Dictionary top_;
    Dictionary* fields_ = &top_;  // of whom encodeObject speaks
    Array objects_;
    std::map<std::shared_ptr<NSObject>, int64_t> places_;  // holds them: a new object must not get an old one's address
    int depth_ = 0;
    NSError error_;
};

/// Reads archives. Only classes that the program has named come out of one; any other name makes it an error, whatever
/// else the bytes say.
class NSKeyedUnarchiver {
public:
    using Factory = std::function<std::shared_ptr<NSObject>(NSKeyedUnarchiver&)>;
    /// To be called when the program starts: `setClass<BXRAsset>({"BXRAsset", "BXEAsset"})`, its own name and the names in
    /// older archives.
    template <class T>
    static void setClass(const std::vector<std::string>& names) {
        for (auto& name : names) setClass(name, [](NSKeyedUnarchiver& coder) { return make<T>(coder); });
    }
    static void setClass(const std::string& name, Factory factory);

    static Result<Value> unarchivedObject(const Data& data);

    explicit NSKeyedUnarchiver(const Data& data);
    /// For an archive that others wrote: only these classes come out of it, whatever else the program has named.
    NSKeyedUnarchiver(const Data& data, std::map<std::string, Factory> onlyThese);
    virtual ~NSKeyedUnarchiver() = default;
    bool containsValue(const std::string& key) const { return fields_->contains(key); }
    virtual Value decodeObject(const std::string& key);  // null when there is none
    template <class T>
    std::shared_ptr<T> decodeObject(const std::string& key) {
        return decodeObject(key).template object<T>();
    }
    /// What was wrong with the archive, as far as it has been read. What came out of it then is worth nothing.
    const NSError& error() const { return error_; }

private:
    struct Place {
        std::shared_ptr<NSObject> object;
        bool making = false;
    };
    Value valueFrom(const Value& form);
    std::shared_ptr<NSObject> objectAt(int64_t place);
    void fail(const std::string& what);
    Factory factoryFor(const std::string& name) const;

    std::optional<std::map<std::string, Factory>> onlyThese_;
    Value archive_;
    const Dictionary* fields_;
    std::vector<Place> places_;
    int depth_ = 0;
    NSError error_;
};

}  // namespace dulm
