#pragma once

#include "game/Game.h"

#include <cstdint>

namespace game {

// What sets civilians apart, and what they like or dislike each other for. Apart from how they are built, all of it is made
// up: clans, which show in their clothes, football clubs, fashions and moods. Content stores the numbers.
enum class Gender : uint8_t { Man, Woman, YoungWoman, YoungMan, Child };
enum class RaceCategory : uint8_t { Foxes, Herons, Badgers, Otters, Larks, Moles, Stags, Wrens };   // a clan
enum class Nationality : uint8_t { OldTown, Centre, Gardens, Riverside, Beach, Hills, Elsewhere };  // a home
enum class Religion : uint8_t { Lanterns, Kettles, Comets, Anvils, Dinghies, Marrows, NoClub };     // a football club
enum class Sexuality : uint8_t { Plain, Dandy, Checked, Striped };                                  // a fashion
enum class WealthClass : uint8_t { LowerClass, MiddleClass, UpperClass, GangsterClass };
enum class BehaviourType : uint8_t { Proud, Grumbling, Hurried, Calm, Restless };

enum class GroupControlType : uint8_t { Leader, Follower };
enum class HealthStatus : uint8_t { Alive, Died };
enum class Temperament : uint8_t { Aggressive, Insult, Complement, Neutral };

struct PedestrianTraits {
    Gender myGender = Gender::Man;
    Nationality myNationality = Nationality::OldTown;
    RaceCategory myRace = RaceCategory::Foxes;
    Religion myReligion = Religion::NoClub;
    WealthClass myWealthClass = WealthClass::MiddleClass;
    Sexuality mySexuality = Sexuality::Plain;
    BehaviourType myBehaviourType = BehaviourType::Calm;
};

}  // namespace game
