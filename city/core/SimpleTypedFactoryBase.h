#pragma once

#include "city/utility/EnumMembers.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/SerializableDictionary.h"

#include <map>

// Factories of several templates, each under a key. A copy is given back with ObjectPoolHelper::ReturnToPool.
namespace city {

// What all factories have, whatever their keys are.
class KeyedFactory : public Component {
public:
    Ref<SceneObject> poolParent;  // of idle copies; none: the factory's own object
    int poolSize = 0;             // copies of each template that are made in advance

protected:
    ObjectPool* MakePool(SceneObject* prefab, std::string_view key);  // null, after a line in the log, without a template
};

// Hands out the TSceneObject of pooled copies.
//
//     class BulletFactory : public SimpleEnumKeyFactoryBase<BulletType, Bullet> {};
//     COMPONENT(BulletFactory) {
//         field.Base<KeyedFactory>();
//         field("autoPopulate", &BulletFactory::autoPopulate);
//         field("prefabData", &BulletFactory::prefabData);
//     }
template <typename TKey, typename TSceneObject>
class SimpleTypedFactoryBase : public KeyedFactory {
public:
    bool autoPopulate = true;
    SerializableObjectDictionary<TKey, TSceneObject> prefabData;

    // A factory that code has just added does not have its templates yet.
    void OnCreate() override {
        if (autoPopulate && prefabData.Count() > 0) GeneratePool();
    }

    virtual void GeneratePool() {
        generated_ = true;
        for (const auto& [key, prefab] : prefabData) {
            SceneObject* pattern = prefab ? &prefab->Owner() : nullptr;
            if constexpr (std::is_enum_v<TKey>) pools_[key] = MakePool(pattern, EnumExtension::GetName(key));
            else pools_[key] = MakePool(pattern, key);
        }
    }

    // Makes the pools when it is first asked. Null for a key without a template.
    virtual TSceneObject* Get(const TKey& key) {
        if (!generated_) GeneratePool();
        const auto found = pools_.find(key);
        SceneObject* copy = found != pools_.end() && found->second ? found->second->Pop() : nullptr;
        return copy ? copy->template Get<TSceneObject>() : nullptr;
    }

private:
    std::map<TKey, Ref<ObjectPool>> pools_;
    bool generated_ = false;
};

template <typename TEnum, typename TSceneObject>
using SimpleEnumKeyFactoryBase = SimpleTypedFactoryBase<TEnum, TSceneObject>;
template <typename TSceneObject>
using SimpleStringKeyFactoryBase = SimpleTypedFactoryBase<std::string, TSceneObject>;

// Hands out whole objects, by name or by the place of the name in the list.
class SimpleCustomTypedFactoryBase : public KeyedFactory {
public:
    bool autoGeneratePool = true;
    SerializableObjectDictionary<std::string, SceneObject> prefabData;

    std::vector<std::string> Options() const { return prefabData.Keys(); }
    const std::string& FactoryName() const { return Name(); }
    std::string GetName(int index) const;  // "NaN" outside the list

    void OnCreate() override;
    virtual void GeneratePool();
    // Both make the pools when they are first asked, and give null for an entry without a template.
    virtual SceneObject* Get(const std::string& name);
    virtual SceneObject* Get(int index);

private:
    std::map<std::string, Ref<ObjectPool>> pools_;
};

}  // namespace city
