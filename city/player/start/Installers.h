#pragma once

#include "city/City.h"
#include "engine/scene/Injection.h"
#include "engine/scene/SceneObject.h"
#include "engine/scene/Stage.h"

#include <fmt/core.h>

#include <memory>
#include <vector>

// The services of a city with a player. Each installer chooses by the GeneralSettingData in force when the scene starts.
namespace engine {
class SceneCamera;
}

namespace city {

class GeneralSettingData;
class InputManager;
struct IInputSettings;

class GameplayInstaller : public Component, public Installer {
protected:
    const GeneralSettingData& Settings() const;
    const IInputSettings& InputSettings() const;

    // The scene's component of each type. One that the scene lacks stays unbound: the log then names who wanted it.
    template <typename... Types>
    void BindOwn(Services& services) const {
        (services.Bind<Types>(FindOwn<Types>()), ...);
    }
    template <typename T>
    Ref<T> FindOwn() const {
        for (const SceneObject* root : Owner().GetScene()->Roots())
            if (T* found = root->GetInChildren<T>(/*includeInactive=*/true)) return found;
        return {};
    }
    // Both throw a std::runtime_error that says what is missing.
    template <typename T>
    T& NeedOwn() const {
        const Ref<T> found = FindOwn<T>();
        if (!found) throw std::runtime_error(fmt::format("the scene has no {}", TypeName<T>));
        return *found;
    }
    template <typename Interface>
    static Interface& Need(Services& services) {
        Interface* service = services.Find<Interface>();
        if (!service) throw std::runtime_error(fmt::format("nobody bound {}", TypeName<Interface>));
        return *service;
    }

    // What `make` gives, as a std::unique_ptr. It is called when somebody first asks, so it may use any other service.
    template <typename Interface, typename Make>
    void BindMade(Services& services, Make make) {
        services.Bind<Interface>([this, make]() -> Interface& {
            auto made = make();
            Interface& service = *made;
            made_.emplace_back(std::move(made));
            return service;
        });
    }

private:
    std::vector<std::shared_ptr<void>> made_;
};

// What outlasts the scene: other scenes are given it too.
class ProjectCommonInstaller : public GameplayInstaller {
public:
    void InstallBindings(Services& services) override;
};

// Services of the simulation.
class CityCoreInstaller : public GameplayInstaller {
public:
    void InstallBindings(Services& services) override;
};

// Characters and weapons.
class GameplayFactoryInstaller : public GameplayInstaller {
public:
    void InstallBindings(Services& services) override;
};

// Cameras, input and screens.
class GameplayUIInstaller : public GameplayInstaller {
public:
    void InstallBindings(Services& services) override;

private:
    void BindInputOfPlayer(Services& services, SceneCamera& camera, InputManager* sticks);
};

// Who the player is, and how it comes into the city.
class PlayerInstaller : public GameplayInstaller {
public:
    void InstallBindings(Services& services) override;

private:
    void BindCars(Services& services);
};

}  // namespace city
