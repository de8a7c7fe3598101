/*
 * Sets up one district: its data by level, its name, and a random split into groups of which one
 * predominates. init_district() draws predominant_race first, since both the ratio and the head
 * count need it.
 */
#include "game/generator/District.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"

namespace game {

ASSET(DistrictData) {
    field("religion", &DistrictData::religion);
    field("volume", &DistrictData::volume).Range(0, 1e6);
}
COMPONENT(District) { field("level", &District::level).Help("Which of the generator's district data it takes"); }

void District::init_district(const std::vector<Ref<DistrictData>>& data, int number, RandomGenerator& random) {
    // A negative level becomes a huge index here, so the one comparison catches it as well.
    const auto index = static_cast<size_t>(level);
    if (index < data.size()) district_data = data[index];
    else Log::Error("{}: the generator has no district data of level {}", PathInScene(*this), level);
    predominant_race = random.NextInt(0, Groups);
    Owner().SetName(fmt::format("District - No:{}", number));
    generate_race_ratio(random);
    if_change_predominant_race();
}

void District::generate_race_ratio(RandomGenerator& random) {
    // Shares are whole tenths. The predominant group gets 5 to 9, the others draw from what is
    // left, and the last of them takes the remainder. If the first of three groups has 6, a draw
    // of 1 leaves 3: 0.6, 0.1, 0.3.
    const int most = random.NextInt(5, 10);
    int rest = 10 - most, groupsLeft = Groups - 1;
    for (int group = 0; group < Groups; ++group) {
        const bool isPredominant = group == predominant_race;
        const int tenths = isPredominant ? most : --groupsLeft > 0 ? random.NextInt(0, rest + 1) : rest;
        if (!isPredominant) rest -= tenths;
        race_lst[static_cast<size_t>(group)] = static_cast<float>(tenths) / 10;
    }
}

// Only counts and answers; predominant_race stays as it is. With a volume of 100, 49 people give
// true and 50 give false.
bool District::if_change_predominant_race() {
    predominant_race_num = static_cast<int>(all_people_lst[static_cast<size_t>(predominant_race)].size());
    return district_data && predominant_race_num < district_data->volume / 2;
}

}  // namespace game
