#pragma once

#include "engine/services/server/Users.h"

namespace engine {

// The profile database below "/db": a few records of JSON for each user, which only that user's token opens.
class Profiles {
public:
    Profiles(Store& store, const Users& users);

    std::vector<HttpRoute> Routes();

private:
    HttpAnswer Read(const std::string& user, const std::string& record, const std::string&);
    HttpAnswer Write(const std::string& user, const std::string& record, const std::string& text);

    Store& store_;
    const Users& users_;
};

}  // namespace engine
