#pragma once

#include "engine/hosting/Http.h"

#include <mutex>

namespace engine {

// Lets one thread break off the request that another one is blocked in.
class Breaker {
public:
    ~Breaker() { Watch(-1); }

    void Watch(int socket);  // instead of the one before; -1: none
    void Break();
    bool IsBroken() const;

private:
    mutable std::mutex mutex_;
    int socket_ = -1;  // a duplicate, so that the number cannot come to mean another connection
    bool isBroken_ = false;
};

HttpResponse Fetch(const HttpRequest& request, Breaker& breaker);

}  // namespace engine
