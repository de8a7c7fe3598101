#pragma once

#include "engine/scene/Assets.h"
#include "game/civilians/Traits.h"

#include <vector>

namespace game {

// Whom somebody likes, and whom not. A dislike counts more.
class PrejudiceSettings final : public SettingsAsset {
public:
    std::vector<Nationality> dislikedNationalities, likedNationalities;
    std::vector<Gender> dislikedGenders, likedGenders;
    std::vector<Sexuality> dislikedSexualities, likedSexualities;
    std::vector<RaceCategory> dislikedRaces, likedRaces;

    bool IsDisliked(const PedestrianTraits& who) const {
        return Has(dislikedNationalities, who.myNationality) || Has(dislikedGenders, who.myGender) ||
               Has(dislikedRaces, who.myRace) || Has(dislikedSexualities, who.mySexuality);
    }
    bool IsLiked(const PedestrianTraits& who) const {
        return Has(likedNationalities, who.myNationality) || Has(likedGenders, who.myGender) || Has(likedRaces, who.myRace) ||
               Has(likedSexualities, who.mySexuality);
    }

private:
    template <typename T>
    static bool Has(const std::vector<T>& list, T value) {
        return std::ranges::find(list, value) != list.end();
    }
};

}  // namespace game
