#include "game/civilians/Pedestrian.h"

#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "game/civilians/PedestrianSystem.h"
#include "game/civilians/PrejudiceSettings.h"
#include "game/civilians/StateHandler.h"
#include "game/fright/Alarm.h"

namespace game {

COMPONENT(Pedestrian) {
    using T = PedestrianTraits;
    field.Order(-5);  // its neighbours ask for its temper
    field("health", &Pedestrian::health).Range(1, 10000);
    field("myGender", &T::myGender);
    field("myNationality", &T::myNationality);
    field("myRace", &T::myRace);
    field("myReligion", &T::myReligion);
    field("myWealthClass", &T::myWealthClass);
    field("mySexuality", &T::mySexuality);
    field("myBehaviourType", &T::myBehaviourType);
    field("prejudice", &Pedestrian::prejudice).Help("Whom it likes, and whom not");
    field("myGroupControlType", &Pedestrian::myGroupControlType);
}

ASSET(PrejudiceSettings) {
    using T = PrejudiceSettings;
    field("dislikedNationalities", &T::dislikedNationalities);
    field("likedNationalities", &T::likedNationalities);
    field("dislikedGenders", &T::dislikedGenders);
    field("likedGenders", &T::likedGenders);
    field("dislikedSexualities", &T::dislikedSexualities);
    field("likedSexualities", &T::likedSexualities);
    field("dislikedRaces", &T::dislikedRaces);
    field("likedRaces", &T::likedRaces);
}

void Pedestrian::OnCreate() {
    confidenceLevel = static_cast<float>(SharedRandom().NextInt(0, 100));
    aggressionLevel = static_cast<float>(SharedRandom().NextInt(0, 100));
}

// Whoever sees somebody being shot or run over runs, too.
void Pedestrian::Suffer(int32_t damage) {
    if (!IsAlive()) return;
    LoseHealth(damage);
    Alarm::Raise(Owner(), Owner().Position(), Alarm::OfDeath);
}

void Pedestrian::LoseHealth(int32_t damage) {
    if (!IsAlive()) return;
    health -= damage;
    if (health > 0) return;
    Log::Detail("{} is dead.", Name());
    if (StateHandler* handler = Owner().Get<StateHandler>()) handler->BeginRagdoll();
}

PedestrianGroup* Pedestrian::Group() const { return Owner().Parent() ? Owner().Parent()->Get<PedestrianGroup>() : nullptr; }

Temperament Pedestrian::Temperament() const { return TemperamentOf(aggressionLevel, confidenceLevel); }

Temperament TemperamentOf(float aggression, float confidence) {
    if (aggression >= 80 && confidence >= 80) return Temperament::Aggressive;
    if (aggression >= 50 && confidence >= 50) return Temperament::Insult;
    return confidence >= 50 ? Temperament::Complement : Temperament::Neutral;
}

const char* WalkingStyleOf(const PedestrianTraits& who) {
    const bool isProud = who.myBehaviourType == BehaviourType::Proud;
    const bool isDandy = who.myGender == Gender::Man && who.mySexuality == Sexuality::Dandy;
    const bool isGangster = who.myWealthClass == WealthClass::GangsterClass;
    const bool isRich = isGangster || who.myWealthClass == WealthClass::UpperClass;
    const bool struts = who.myGender == Gender::YoungWoman || isDandy || (who.myGender == Gender::Woman && isRich);
    if (isProud && struts) return "Strutting_Walk";
    if (isProud && who.myGender == Gender::Man && isGangster) return "Gangster_Walk";
    const bool hurries = who.myBehaviourType == BehaviourType::Hurried || who.myBehaviourType == BehaviourType::Restless;
    return hurries ? "Hasty_Walk" : "Standard_Walk";
}

}  // namespace game
