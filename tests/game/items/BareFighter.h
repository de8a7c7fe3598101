#pragma once

#include "game/combat/Projectile.h"
#include "game/items/PlayerInventoryModule.h"
#include "tests/game/world/TestWorld.h"

// What a client without objects says to shoot, and to lie about it.
namespace game {

constexpr std::string_view InventoryClass = "Mallowin.InventorySystem.PlayerInventoryModule";

template <typename... Arguments>
void SayOfThings(BareClient& client, uint32_t player, std::string_view command, const Arguments&... arguments) {
    client.Command(player, ComponentNumber<PlayerInventoryModule>(), FunctionHash(InventoryClass, command), arguments...);
}

inline void Use(BareClient& client, int32_t slot = 0) { SayOfThings(client, client.Player, "CmdUseItem", slot); }

// From in front of its chest, unless said.
inline void Shoot(BareClient& client, const Vec3& origin, const Vec3& way, const Vec3& beside = {0, 1.4f, 0.5f},
                  float speed = 300) {
    const Vec3 muzzle = origin + client.Position + beside;
    SayOfThings(client, client.Player, "CmdShootBullet", muzzle, Identity, muzzle, Identity, way, speed);
}

// With its own bullets.
template <typename... Arguments>
void SayOfShots(BareClient& client, std::string_view command, const Arguments&... arguments) {
    for (const auto& [id, seen] : client.Objects) {
        if (seen.IsMine && seen.Source.ends_with("Bullet"))
            client.Command(id, 0, FunctionHash("Projectile", command), arguments...);
    }
}

}  // namespace game
