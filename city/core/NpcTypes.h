#pragma once

#include <cstdint>

namespace city {

// Saved files hold these as numbers, so new members go at the end.
enum class NpcId : uint8_t { Gangster, PoliceMan, Quinn, June, Omar };
enum class WeaponType : uint8_t { Default, Revolver, TommyGun };
enum class BulletType : int32_t { Default };

}  // namespace city
