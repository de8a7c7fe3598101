#pragma once

#include "engine/base/TypeName.h"
#include "engine/scene/Object.h"

#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace engine {

class Component;

// Dependency injection: the components of a scene get their services by interface. A component's description names the method
// that takes them:
//
//     void SoundLevelInitializer::Construct(ISoundService& sounds, const SoundLevelConfig& config, ISoundPlayer* player) {...}
//     COMPONENT(SoundLevelInitializer) { field.Inject<&SoundLevelInitializer::Construct>(); }
//
// It is called once, before the component's first hook. When something that it takes by reference is missing, the log
// names it and the receiver, and the method is not called; pointers may be null.
class Services {
public:
    // What is not bound here is looked for in `outer`.
    explicit Services(Services* outer = nullptr) : outer_(outer) {}
    Services(const Services&) = delete;

    // The one bound last counts.
    template <typename Interface>
    void Bind(std::type_identity_t<Interface>& service) {
        Put(Key<Interface>, [&service](Services&) { return ToVoid(&service); });
    }
    // Missing when the reference is empty or its target was destroyed.
    template <typename Interface, typename T>
    void Bind(const Ref<T>& service) {
        Put(Key<Interface>, [service](Services&) { return ToVoid(static_cast<Interface*>(service.Get())); });
    }
    // Made for this purpose; goes with the scene.
    template <typename Interface>
    void Bind(std::unique_ptr<std::type_identity_t<Interface>> service) {
        Put(Key<Interface>,
            [service = std::shared_ptr<Interface>(std::move(service))](Services&) { return ToVoid(service.get()); });
    }
    // Made when it is first asked for: Bind<IInputSettings>([=]() -> IInputSettings& { return provider->GetInputSettings(); });
    template <typename Interface, std::invocable Make>
    void Bind(Make make) {
        Put(Key<Interface>, [make = std::move(make)](Services& services) {
            services.Bind<Interface>(make());
            return services.Find(Key<Interface>);
        });
    }

    template <typename Interface>
    Interface* Find() {
        return static_cast<Interface*>(Find(Key<Interface>));
    }

    // Interfaces are told apart by the place of their name.
    using KeyType = const std::string_view*;
    template <typename Interface>
    static constexpr KeyType Key = &TypeName<std::remove_const_t<Interface>>;
    void* Find(KeyType key);

private:
    using Getter = std::function<void*(Services&)>;
    static void* ToVoid(const void* service) { return const_cast<void*>(service); }
    void Put(KeyType key, Getter get);
    std::vector<std::pair<KeyType, Getter>> services_;
    Services* outer_;
};

// Components that bind a scene's services. They are asked when the scene is loaded, before anything is injected.
class Installer {
public:
    virtual void InstallBindings(Services& services) = 0;

protected:
    ~Installer() = default;
};

namespace detail {

struct Need {
    Services::KeyType Service;
    bool Optional;
};
// False, after a log line for each, when services are missing that are not optional.
bool FindServices(Services& services, const Component& receiver, std::span<const Need> needs, void** found);

template <typename Method>
struct Injection;
template <typename Owner, typename... Parameters>
struct Injection<void (Owner::*)(Parameters...)> {
    template <auto Method>
    static void Call(Component& receiver, Services& services) {
        static constexpr Need needs[] = {{Services::Key<Bare<Parameters>>, std::is_pointer_v<Parameters>}...};
        void* found[sizeof...(Parameters)];
        if (!FindServices(services, receiver, needs, found)) return;
        [&]<size_t... Index>(std::index_sequence<Index...>) {
            (static_cast<Owner&>(receiver).*Method)(As<Parameters>(found[Index])...);
        }
        (std::index_sequence_for<Parameters...>());
    }

private:
    template <typename Parameter>
    using Bare = std::remove_const_t<std::remove_pointer_t<std::remove_reference_t<Parameter>>>;
    template <typename Parameter>
    static Parameter As(void* service) {
        static_assert(std::is_pointer_v<Parameter> || std::is_lvalue_reference_v<Parameter>,
                      "take services by reference or pointer");
        if constexpr (std::is_pointer_v<Parameter>) return static_cast<Parameter>(service);
        else return *static_cast<Bare<Parameter>*>(service);
    }
};

}  // namespace detail

}  // namespace engine
