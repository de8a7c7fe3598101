#pragma once

#include "engine/base/Random.h"
#include "engine/scene/Assets.h"
#include "game/Game.h"

#include <array>
#include <vector>

namespace game {

class DistrictData final : public SettingsAsset {
public:
    int religion = 0;  // only kept
    int volume = 0;    // how many people it holds
};

// A quarter whose people mostly belong to one of four groups.
class District final : public Component {
public:
    static constexpr int Groups = 4;

    int level = 0;  // in CityGen::_districtData
    Ref<DistrictData> district_data;
    int predominant_race = 0;
    int predominant_race_num = 0;
    std::array<float, Groups> race_lst{};  // the share of each group; together 1
    std::array<std::vector<Ref<SceneObject>>, Groups> all_people_lst;

    void init_district(const std::vector<Ref<DistrictData>>& data, int number, RandomGenerator& random);
    void generate_race_ratio(RandomGenerator& random);
    // Counts the people of the predominant group; true when they are less than half of what the district holds.
    bool if_change_predominant_race();
};

}  // namespace game
