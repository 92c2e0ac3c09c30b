#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// Tells users their own profile, and everybody their pictures, in the size that the path asks for.
class PeopleService : public Service {
public:
    explicit PeopleService(Services& all) : Service(all, "people") {}
    void changePictures() { ++edition_; }  // everybody's get a new address
    bool hasPictures = true;               // false: everybody has removed theirs

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // how many "profiles" and "pictures" were sent

private:
    ServerAnswer profile(const Request& request);
    ServerAnswer picture(const Request& request);

    int edition_ = 1, profilesSent_ = 0, picturesSent_ = 0;
};

}  // namespace dulm::services
