#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"
#include "game/hero/CharacterStats.h"

#include <map>

namespace game {

class InputHandler;
class Shooting;
class ThirdPersonController;

enum class Category : int32_t { Building, Movement, Weapon, Chat, Inventory, Player };
enum class Keys : int32_t { PlayerBase, PlayerController };

// A component that others find by what it is for.
struct ClassReference {
    Ref<NetworkComponent> aClass;
    std::string className;  // for designers
    Keys key = Keys::PlayerBase;
    Category category = Category::Building;
};

// Drives the second rig: starts the parts of the local player, and ticks them in their order. Everybody else's stay passive.
class PlayerManager final : public NetworkComponent {
public:
    static inline PerPeer<std::map<Category, std::map<Keys, Ref<NetworkComponent>>>> CategorisedClasses;

    std::vector<ClassReference> classRef;
    Ref<BasePlayerStats> chosenCharacter;
    PlayableCharacterStats PlayerStats;

    void InitializeClasses();
    // Null when nothing is listed there, or something else.
    template <typename T>
    static T* GetClass(Category category, Keys key) {
        return dynamic_cast<T*>(FindClass(category, key));
    }

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void OnLateFrame() override;

private:
    static NetworkComponent* FindClass(Category category, Keys key);

    Ref<InputHandler> inputHandler_;
    Ref<ThirdPersonController> thirdPersonController_;
    Ref<Shooting> shooting_;
};

}  // namespace game
