/*
 * Turns values with objects in them into a flat list of objects and back. Writing goes from
 * `encodeObject` through `form` to `add`, which lets the object encode its fields and so comes
 * back to `encodeObject`; reading mirrors this with `decodeObject`, `valueFrom`, `objectAt` and
 * the class's factory. On both sides `fields_` points to the fields of the object whose turn it
 * is, and `depth_` counts through all these calls. The first error stays, stops further descent
 * and is handed out at the end.
 */
#include "platform/storage/keyed_archive.h"

#include "platform/storage/cocoa_error.h"
#include "platform/storage/property_list.h"

namespace dulm {

// An archive is a binary property list: "$top" holds the values at the top by key, "$objects" the fields of each object
// and, under "$class", its name. {"$object": 3} stands for the fourth object, {"$null": true} for null; other keys that
// begin with "$" get one more.

static constexpr int64_t readCorrupt = 4864, writeInvalid = 4866;  // the system's codes
static constexpr int deepest = 512;                                // arrays, dictionaries and objects inside each other

namespace {
/// Somebody's fields are written or read: those of the object before come back afterwards.
template <class Fields>
struct Turn {
    Fields*& place;
    Fields* const before;
    Turn(Fields*& p, Fields* now) : place(p), before(p) { place = now; }
    // Runs on every way out, also when a nested object throws, so the outer one goes on with its
    // own fields.
    ~Turn() { place = before; }
};

// Counts one level for as long as it lives, whichever return ends the function.
struct OneDeeper {
    int& depth;
    explicit OneDeeper(int& d) : depth(d) { ++depth; }
    ~OneDeeper() { --depth; }
};

// Several names may lead to one class, which keeps older archives readable.
struct ArchivableClasses : NSObject {
    Lock lock;
    std::map<std::string, NSKeyedUnarchiver::Factory> factories;
};
}  // namespace

// Writing

Result<Data> NSKeyedArchiver::archivedData(const Value& root) {
    NSKeyedArchiver archiver;
    archiver.encodeObject(root, rootKey);
    return archiver.finishEncoding();
}

void NSKeyedArchiver::encodeObject(const Value& value, const std::string& key) {
    // A field called "$class" would otherwise replace the object's class name.
    if (key.starts_with("$")) return fail("the key “" + key + "”");
    // `form` may point `fields_` at nested objects meanwhile, but each of them puts it back, so
    // the value lands with the caller's fields. A key used twice keeps the last value.
    fields_->insert_or_assign(key, form(value));
}

Result<Data> NSKeyedArchiver::finishEncoding() {
    if (error_) return error_;
    // Moves the content out: the archiver is used up afterwards.
    return propertyListFromValue(Dictionary{{"$top", std::move(top_)}, {"$objects", std::move(objects_)}});
}

void NSKeyedArchiver::fail(const std::string& what) {
    if (!error_) error_ = cocoaError(writeInvalid, "Can’t be archived: " + what);
}

Value NSKeyedArchiver::form(const Value& value) {
    const OneDeeper here(depth_);
    if (depth_ > deepest) fail("nested too deeply");
    if (error_) return {};
    // A property list has no null, so it needs a mark of its own.
    if (value.isNull()) return Dictionary{{"$null", true}};
    if (auto* object = value.getIf<Value::Object>())
        return Dictionary{{"$object", add(delegate ? delegate->archiverWillEncodeObject(*this, *object) : *object)}};
    if (auto* array = value.getIf<Array>()) {
        Array all;
        for (auto& one : *array) all.push_back(form(one));
        return all;
    }
    if (auto* dictionary = value.getIf<Dictionary>()) {
        Dictionary all;
        // The extra "$" keeps a caller's key apart from the marks: "$object" is written as
        // "$$object", and reading takes one "$" off again.
        for (auto& [key, one] : *dictionary) all.emplace((key.starts_with("$") ? "$" : "") + key, form(one));
        return all;
    }
    return value;
}

int64_t NSKeyedArchiver::add(const std::shared_ptr<NSObject>& object) {
    // The object gets its number before its fields are written. One that leads back to itself is
    // therefore found here, and the recursion ends.
    const auto [place, isNew] = places_.emplace(object, int64_t(objects_.size()));
    if (!isNew) return place->second;
    const int64_t index = place->second;
    // Holds the place while nested objects append theirs: a parent gets 0, its child 1, and the
    // parent's fields are filled in last.
    objects_.emplace_back();
    auto* coding = dynamic_cast<const NSCoding*>(object.get());
    if (!coding) {
        fail("an object of the class " + object->isa().name());
        return index;
    }
    Dictionary fields{{"$class", coding->classNameForCoder()}};
    {
        const Turn turn(fields_, &fields);
        coding->encodeWithCoder(*this);
    }
    // Goes by index, because the nested objects may have made the array move.
    objects_[size_t(index)] = std::move(fields);
    return index;
}

// Reading

void NSKeyedUnarchiver::setClass(const std::string& name, Factory factory) {
    auto& classes = shared<ArchivableClasses>();
    std::lock_guard guard(classes.lock);
    classes.factories[name] = std::move(factory);
}

Result<Value> NSKeyedUnarchiver::unarchivedObject(const Data& data) {
    NSKeyedUnarchiver unarchiver(data);
    Value root = unarchiver.decodeObject(NSKeyedArchiver::rootKey);
    // Asked after decoding, since much of what can be wrong shows only when an object is reached.
    if (unarchiver.error()) return unarchiver.error();
    return root;
}

NSKeyedUnarchiver::NSKeyedUnarchiver(const Data& data) {
    // Stands in for a missing "$top", so that `fields_` is never null and lookups simply find
    // nothing.
    static const Dictionary none;
    auto archive = valueFromPropertyList(data);
    if (archive)
        archive_ = std::move(*archive);
    else
        error_ = archive.error();
    // Points into `archive_`, which must stay unchanged from here on.
    fields_ = archive_["$top"].getIf<Dictionary>();
    auto* objects = archive_["$objects"].getIf<Array>();
    if (!fields_ || !objects) fail("it has no content");
    if (!fields_) fields_ = &none;
    if (objects) places_.resize(objects->size());
}

NSKeyedUnarchiver::NSKeyedUnarchiver(const Data& data, std::map<std::string, Factory> onlyThese) : NSKeyedUnarchiver(data) {
    // Early enough, as the other constructor makes no objects yet.
    onlyThese_ = std::move(onlyThese);
}

NSKeyedUnarchiver::Factory NSKeyedUnarchiver::factoryFor(const std::string& name) const {
    const auto in = [&](auto& factories) {
        const auto found = factories.find(name);
        return found == factories.end() ? Factory() : found->second;
    };
    // Once a list is given, even an empty one, the program's own names don't count.
    if (onlyThese_) return in(*onlyThese_);
    auto& classes = shared<ArchivableClasses>();
    std::lock_guard guard(classes.lock);
    // Returns a copy, so the factory runs after the lock is released; it may decode nested
    // objects, which come back here.
    return in(classes.factories);
}

void NSKeyedUnarchiver::fail(const std::string& what) {
    if (!error_) error_ = cocoaError(readCorrupt, "The archive can’t be read: " + what);
}

Value NSKeyedUnarchiver::decodeObject(const std::string& key) {
    auto found = fields_->find(key);
    // A missing key is null and no error, so a class can read archives that lack a newer field.
    return found == fields_->end() ? Value() : valueFrom(found->second);
}

Value NSKeyedUnarchiver::valueFrom(const Value& form) {
    const OneDeeper here(depth_);
    if (depth_ > deepest) fail("nested too deeply");
    if (error_) return {};
    if (auto* array = form.getIf<Array>()) {
        Array all;
        for (auto& one : *array) all.push_back(valueFrom(one));
        return all;
    }
    auto* dictionary = form.getIf<Dictionary>();
    if (!dictionary) return form;
    if (dictionary->contains("$null")) return {};
    if (auto place = dictionary->find("$object"); place != dictionary->end()) return objectAt(place->second.int64());
    Dictionary all;
    for (auto& [key, one] : *dictionary) all.emplace(key.starts_with("$") ? key.substr(1) : key, valueFrom(one));
    return all;
}

std::shared_ptr<NSObject> NSKeyedUnarchiver::objectAt(int64_t index) {
    // Negative numbers are sorted out before the cast, which would make them huge.
    if (index < 0 || size_t(index) >= places_.size()) {
        fail("an object is missing");
        return nullptr;
    }
    Place& place = places_[size_t(index)];
    // A second reference gets the object already made, so what was shared when written is shared
    // again.
    if (place.object) return place.object;
    const Value& object = (*archive_["$objects"].getIf<Array>())[size_t(index)];
    const std::string name = object["$class"].string();
    // Its constructor is still running further up, so there is no object to hand out yet. Cycles
    // can thus be written but not read.
    if (place.making) {
        fail("an object holds itself");
        return nullptr;
    }

    const Factory factory = factoryFor(name);
    if (!factory) {
        // The name comes from the archive and may be of any length; the message takes 100 bytes at
        // most.
        fail("the class “" + name.substr(0, 100) + "” isn’t known");
        return nullptr;
    }

    place.making = true;
    const Turn turn(fields_, object.getIf<Dictionary>());
    try {
        place.object = factory(*this);
    } catch (const NSException& exception) { fail(name + " says " + exception.what()); }
    place.making = false;
    if (!place.object) fail(name + " doesn’t take its fields");
    return place.object;
}

}  // namespace dulm
