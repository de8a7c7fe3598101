#pragma once

#include "city/core/SimpleTypedFactoryBase.h"
#include "city/npc/NpcBehaviour.h"

// Where characters come from: pools, by the character's id.
namespace city {

struct INpcFactory {
    virtual SceneObject* Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) = 0;  // or null

protected:
    ~INpcFactory() = default;
};
struct IPlayerNpcFactory : INpcFactory {
protected:
    ~IPlayerNpcFactory() = default;
};
struct IPlayerMobNpcFactory : INpcFactory {
protected:
    ~IPlayerMobNpcFactory() = default;
};

// What every factory hands to the characters that it makes.
struct NpcArmoury {
    Ref<city::WeaponFactory> WeaponFactory;
    IBulletFactory* BulletFactory = nullptr;
    ISoundPlayer* SoundPlayer = nullptr;

    void Arm(NpcBehaviourBase& npc) const { npc.WeaponHolder().Initialize(WeaponFactory.Get(), BulletFactory, SoundPlayer); }
};
void ReportUnknownNpc(const Component& factory, std::string_view npcId);

// T is a character, on foot or seated.
template <typename T>
class NpcSceneFactoryBase : public SimpleStringKeyFactoryBase<T> {
public:
    void Construct(WeaponFactory* weaponFactory, IBulletFactory* bulletFactory, ISoundPlayer* soundPlayer) {
        armoury_ = {weaponFactory, bulletFactory, soundPlayer};
    }
    // Null, after a line in the log, for an id that it does not have.
    T* Get(const std::string& npcId) override {
        T* npc = SimpleStringKeyFactoryBase<T>::Get(npcId);
        if (npc) Initialize(*npc);
        else ReportUnknownNpc(*this, npcId);
        return npc;
    }
    T* Get(const std::string& npcId, const Vec3& spawnPosition, const Quat& spawnRotation) {
        T* npc = Get(npcId);
        if (npc) npc->Owner().SetPositionAndRotation(spawnPosition, spawnRotation);
        return npc;
    }

protected:
    virtual void Initialize(T& npc) { armoury_.Arm(npc); }

private:
    NpcArmoury armoury_;
};

class PoliceSceneNpcFactory : public NpcSceneFactoryBase<NpcBehaviourBase>, public INpcFactory {
public:
    SceneObject* Get(std::string_view npcId, const Vec3& spawnPosition, const Quat& spawnRotation) override;
};

}  // namespace city
