#pragma once

#include "game/Game.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace game {

enum class DrugType : int32_t { Weed, Coke };

struct DrugInfo {
    DrugType drugType = DrugType::Weed;
    int32_t id = 0;
    std::string prefab_path;  // of the row that shows it, a template with a Drug
    std::string drugName;
    int32_t count = 0;
    int32_t sellPrice = 0, buyPrice = 0;
};

// The kinds of drug. Each is an element below the "Root" of an XML file, with the attributes "id", "prefab_path", "name",
// "sellPrice" and "buyPrice". A file with a mistake is reported, and then no kind is known.
class DrugFactory {
public:
    static const DrugFactory& Instance();  // the game's own, read at the first call

    explicit DrugFactory(const std::string& file);
    std::optional<DrugInfo> create_drugInfo(DrugType type) const;

private:
    std::map<DrugType, DrugInfo> drug_lib_;
};

}  // namespace game
