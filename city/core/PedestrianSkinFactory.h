#pragma once

#include "city/core/PedestrianRagdoll.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/SerializableDictionary.h"

namespace city {

// The people who are shown by a rig of scene objects. A skin's index is the place of its entry.
class PedestrianSkinFactoryData : public SettingsAsset {
public:
    struct PedestrianData {
        Ref<SceneObject> Skin;
        Ref<PedestrianRagdoll> Ragdoll;  // may be missing

        friend bool operator==(const PedestrianData&, const PedestrianData&) = default;
    };
    SerializableDictionary<std::string, PedestrianData> ragdollPrefabDataDictionary;

    const PedestrianData* GetEntry(int skinIndex) const;                         // null outside the list
    std::optional<std::string> HasDuplicateSkin(const SceneObject& skin) const;  // the first name that it has
};

struct IPedestrianRagdollPrefabProvider {
    virtual std::vector<PedestrianRagdoll*> GetPrefabs() const = 0;  // by skin index; null where a skin has none

protected:
    ~IPedestrianRagdollPrefabProvider() = default;
};

struct IPedestrianSkinInfoProvider {
    virtual int SkinCount() const = 0;

protected:
    ~IPedestrianSkinInfoProvider() = default;
};

class PedestrianSkinFactory : public Component, public IPedestrianRagdollPrefabProvider, public IPedestrianSkinInfoProvider {
public:
    Ref<PedestrianSkinFactoryData> pedestrianSkinFactoryData;

    // For a scene whose people have rigs: that many copies of each skin are made in advance.
    void InitPool(int poolSize);
    // Both make the pools if nobody has, and give null for an entry without a skin.
    SceneObject* SpawnSkin(int skinIndex);
    SceneObject* SpawnSkin(const std::string& skinName);

    const PedestrianSkinFactoryData::PedestrianData* GetEntry(int skinIndex) const;
    std::vector<PedestrianRagdoll*> GetPrefabs() const override;
    int SkinCount() const override;

private:
    struct NamedPool {
        std::string Name;
        Ref<ObjectPool> Pool;
    };
    std::vector<NamedPool> pools_;  // by skin index
};

}  // namespace city
