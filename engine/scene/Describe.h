/*
 * Turns a type's name and the braces written after it into a function that lists the type's fields
 * and a static object that registers the type. The macro ends with the head of DescribeFields, so
 * those braces become its body. The static Registration holds the TypeInfo, fills in what the
 * compiler knows of the type, publishes it through DescribedType and hands it to Register with the
 * function that adds the fields.
 */
#pragma once

// For .cpp files that describe their types. Headers never need it.
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/Fields.h"
#include "engine/scene/Hooks.h"
#include "engine/scene/Injection.h"

// COMPONENT(HealthAuthoring) { field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000); }
#define COMPONENT(Type) DESCRIBE_TYPE_(Type, Component)
#define ASSET(Type) DESCRIBE_TYPE_(Type, Asset)
// A plain struct that fields may hold: RECORD(LightStateInfo) { field("Duration", &LightStateInfo::Duration).Unit("s"); }
#define RECORD(Type) DESCRIBE_TYPE_(Type, Record)

// Private members can be described too: let the type say `friend void DescribeFields(engine::FieldList<TheType>&);`
#define DESCRIBE_TYPE_(Type, What) DESCRIBE_TYPE_AS_(Type, What, __COUNTER__)
// This step lets __COUNTER__ become a number, say 7, before ## joins it to describedType. Joined
// at once it would stay a word, and two types in one file would clash.
#define DESCRIBE_TYPE_AS_(Type, What, number) DESCRIBE_TYPE_NAMED_(Type, What, number)
#define DESCRIBE_TYPE_NAMED_(Type, What, number)                                            \
    void DescribeFields(engine::FieldList<Type>& field);                                    \
    [[maybe_unused]] static const engine::detail::Registration<Type> describedType##number{ \
        engine::TypeInfo::Category::What, [](engine::TypeInfo& info) {                      \
            engine::FieldList<Type> field(info);                                            \
            DescribeFields(field);                                                          \
        }};                                                                                 \
    void DescribeFields([[maybe_unused]] engine::FieldList<Type>& field)

namespace engine::detail {

void Register(TypeInfo& info, void (*describe)(TypeInfo&));

template <typename T>
struct Registration {
    TypeInfo Info;

    Registration(TypeInfo::Category category, void (*describe)(TypeInfo&)) {
        Info.FullName = FullTypeName<T>;
        Info.Name = TypeName<T>;
        Info.What = category;
        Info.Size = sizeof(T);
        // An abstract type gets neither function, as new T() would not compile for it.
        if constexpr (!std::is_abstract_v<T>) {
            // The address goes out as that of the Root<T> part, which can differ from the object's
            // own under multiple inheritance. Delete takes the same casts backwards, so the two
            // must change together.
            Info.Create = []() -> void* { return static_cast<Root<T>*>(new T()); };
            Info.Delete = [](void* value) { delete static_cast<T*>(static_cast<Root<T>*>(value)); };
        }
        if constexpr (std::is_base_of_v<Component, T>) Info.Hooks = HooksOf<T>();
        DescribedType<T>::Info = &Info;
        Register(Info, describe);
    }
};

}  // namespace engine::detail
