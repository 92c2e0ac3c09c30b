#pragma once
#include "platform/storage/kept_file.h"

namespace dulm {

/// What must never come back once it was taken back, such as a person's yes, or whose phone it is. A full disk takes no new file, but lets
/// go of an old one, so each value lies in a file of its own: a kill at any time leaves what was set last, or none.
///
///     RevocableValue::named("CurrentAccount").set(userID);
///
/// Any thread.
class RevocableValue : public NSObject {
public:
    static RevocableValue& named(const std::string& name);
    static bool areAllSaved();  // false while the disk refuses one

    Value get();                   // null: there is none, or it can't be read yet
    void set(const Value& value);  // null takes it back. On the disk when this returns, or else once there is room.
    bool isRead();                 // false while there is one that can't be read

    explicit RevocableValue(const std::string& path);  // for `named` only

private:
    Lock lock_;  // guards the next one
    Value value_;
    KeptFile file_;
};

}  // namespace dulm
