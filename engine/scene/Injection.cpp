/*
 * Looks up services by key in a list of getters and goes on to an outer list when the key is not
 * there. A scene's list has the stage's as its outer one, and both are made when first asked for.
 * FindServices gathers what one injected method takes, before that method is called.
 */
#include "engine/scene/Injection.h"

#include "engine/base/Log.h"
#include "engine/scene/StageInside.h"

#include <algorithm>

namespace engine {

void Services::Put(KeyType key, Getter get) {
    const auto present = std::ranges::find(services_, key, &std::pair<KeyType, Getter>::first);
    if (present != services_.end()) {
        present->second = std::move(get);
    } else {
        services_.emplace_back(key, std::move(get));
    }
}

void* Services::Find(KeyType key) {
    const auto present = std::ranges::find(services_, key, &std::pair<KeyType, Getter>::first);
    if (present == services_.end()) return outer_ ? outer_->Find(key) : nullptr;
    // A copy: a service that is made now takes the place of what makes it.
    const Getter get = present->second;
    // Makers get the list that holds their binding, so a stage's service asked for through a scene
    // is kept in the stage's list.
    return get(*this);
}

Services& Stage::GetServices() {
    if (!inside_->Bound) inside_->Bound = std::make_shared<Services>();
    return *inside_->Bound;
}

Services& Scene::GetServices() {
    if (!services_) services_ = std::make_shared<Services>(&Stage::Current().GetServices());
    return *services_;
}

bool detail::FindServices(Services& services, const Component& receiver, std::span<const Need> needs, void** found) {
    bool complete = true;
    for (const Need& need : needs) {
        void* service = services.Find(need.Service);
        *found++ = service;
        if (service || need.Optional) continue;
        Log::Error("{} of '{}' needs {}, which nobody bound", receiver.Type().Name, receiver.Name(), *need.Service);
        complete = false;
    }
    return complete;
}

}  // namespace engine
