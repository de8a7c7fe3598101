#pragma once

#include "engine/scene/Object.h"
#include "game/Game.h"

#include <functional>
#include <string>
#include <string_view>
#include <tuple>
#include <typeinfo>

namespace engine {
class SceneObject;
}

namespace game {

// Events with a name, global or on one object. With them rules, screens and abilities hear of each other without knowing each
// other. A listener is called when its parameters have the types that were raised, and vanishes with its owner.
//
//     EventBus::ListenOn(character, *this, "OnDeath", [this](Vec3 position, Vec3 force, SceneObject* attacker) { Hide(); });
//     EventBus::RaiseOn(character, "OnDeath", position, force, attacker);
class EventBus {
public:
    template <typename Listener>
    static void Listen(const Object& owner, std::string_view name, Listener listener) {
        Add(nullptr, owner, name, std::function(std::move(listener)));
    }
    template <typename Listener>
    static void ListenOn(SceneObject& target, const Object& owner, std::string_view name, Listener listener) {
        Add(&target, owner, name, std::function(std::move(listener)));
    }
    static void StopListening(const Object& owner, std::string_view name);
    static void StopListeningOn(SceneObject& target, const Object& owner, std::string_view name);

    template <typename... Arguments>
    static void Raise(std::string_view name, const Arguments&... arguments) {
        const std::tuple<Passed<Arguments>...> values(PassedOn(arguments)...);
        Send(nullptr, name, typeid(values), &values);
    }
    template <typename... Arguments>
    static void RaiseOn(SceneObject& target, std::string_view name, const Arguments&... arguments) {
        const std::tuple<Passed<Arguments>...> values(PassedOn(arguments)...);
        Send(&target, name, typeid(values), &values);
    }

private:
    using Receiver = std::function<void(const void* values)>;

    // How an argument travels: texts as strings, references to objects as pointers, and all else as it is.
    template <typename T>
    static auto PassedOn(const T& value) {
        static_assert(!std::is_null_pointer_v<T>, "say whose null it is: static_cast<SceneObject*>(nullptr)");
        if constexpr (std::is_convertible_v<T, std::string_view>) return std::string(std::string_view(value));
        else if constexpr (requires { value.Get(); }) return value.Get();
        else return value;
    }
    template <typename T>
    using Passed = decltype(PassedOn(std::declval<const std::decay_t<T>&>()));

    template <typename... Parameters>
    static void Add(SceneObject* target, const Object& owner, std::string_view name,
                    std::function<void(Parameters...)> listener) {
        using Values = std::tuple<Passed<Parameters>...>;
        AddReceiver(target, owner, name, typeid(Values), [listener = std::move(listener)](const void* values) {
            std::apply(listener, *static_cast<const Values*>(values));
        });
    }
    static void AddReceiver(SceneObject* target, const Object& owner, std::string_view name, const std::type_info& types,
                            Receiver receiver);
    static void Send(SceneObject* target, std::string_view name, const std::type_info& types, const void* values);
};

}  // namespace game
