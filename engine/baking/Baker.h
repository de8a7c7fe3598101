#pragma once

#include "engine/entities/EntityManager.h"
#include "engine/entities/RecordRef.h"
#include "engine/scene/SceneObject.h"

#include <concepts>
#include <memory>
#include <string_view>
#include <vector>

namespace engine {

class Baking;

// Whether an entity gets the transform of the scene object that it is made from.
enum class Place : uint8_t {
    None,    // settings, lists, links
    Fixed,   // LocalToWorld: where it stands
    Moving,  // LocalTransform too, and a Parent if it lies below a moving object
};

// Turns one authoring component into entities. Say how in a .cpp file of the component's room:
//
//     BAKER(HealthAuthoring) {
//         baker.Add(baker.Self(), HealthComponent(authoring.maxHp));
//     }
//
// A type without a baker of its own uses that of the nearest base that its description names, or bakes itself.
class Baker {
public:
    EntityManager& Entities() const;

    // The entity of the component's object, made on the first request. Of several requests the highest Place wins.
    Entity Self(Place place = Place::Moving) { return Of(object_, place); }
    // That of another object. One of a template turns the whole template into entities that copies can be made from.
    // No entity for an object that is missing or inactive.
    Entity Of(const SceneObject* object, Place place = Place::Moving);
    Entity Of(const Component* component, Place place = Place::Moving) {
        return component ? Of(&component->Owner(), place) : Entity();
    }
    template <typename T>
    Entity Of(const Ref<T>& reference, Place place = Place::Moving) {
        return Of(reference.Get(), place);
    }
    // One more entity of this object.
    Entity Extra(Place place = Place::None);

    template <typename T, typename... Ts>
    void Add(Entity entity, const T& value, const Ts&... others) {
        Entities().Add(entity, value, others...);
    }
    template <typename T>
    void Add(Entity entity) {
        Entities().Add<T>(entity);
    }
    void Add(Entity entity, const ComponentSet& set) { Entities().Add(entity, set); }
    // Equal records are stored once, if T can tell.
    template <typename T>
    RecordRef<T> Record(T value) {
        if constexpr (!std::equality_comparable<T>) return MakeRecord(std::move(value));
        else return Known(std::move(value));
    }

    const SceneObject& Object() const { return *object_; }

private:
    friend class Baking;
    Baker(Baking& run, const SceneObject* object) : run_(run), object_(object) {}
    std::vector<std::shared_ptr<const void>>& Records(std::string_view type);
    template <typename T>
    RecordRef<T> Known(T value) {
        std::vector<std::shared_ptr<const void>>& known = Records(FullTypeName<T>);
        for (const auto& record : known)
            if (*static_cast<const T*>(record.get()) == value) return RecordRef<T>(std::static_pointer_cast<const T>(record));
        auto record = std::make_shared<const T>(std::move(value));
        known.push_back(record);
        return RecordRef<T>(std::move(record));
    }

    Baking& run_;
    const SceneObject* object_;
};

// A base for families of components that bake themselves through a virtual function.
class BakesItself {
public:
    virtual void Bake(Baker& baker) = 0;

protected:
    ~BakesItself() = default;
};

namespace detail {

struct BakerEntry {
    BakerEntry(std::string_view authoring, void (*bake)(Baker&, Component&));
    std::string_view Authoring;
    void (*Bake)(Baker& baker, Component& authoring);
};

}  // namespace detail

#define BAKER(Type)                                                                                                        \
    static void Bake##Type(::engine::Baker& baker, Type& authoring);                                                       \
    static const ::engine::detail::BakerEntry bakerOf##Type(                                                               \
        ::engine::FullTypeName<Type>,                                                                                      \
        [](::engine::Baker& baker, ::engine::Component& component) { Bake##Type(baker, static_cast<Type&>(component)); }); \
    static void Bake##Type([[maybe_unused]] ::engine::Baker& baker, [[maybe_unused]] Type& authoring)

}  // namespace engine
