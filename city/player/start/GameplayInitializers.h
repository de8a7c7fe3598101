#pragma once

#include "city/core/InitializerBase.h"

// Which systems a city with a player gets, by its GeneralSettingData. The tables are in the .cpp file.
namespace city {

class GeneralSettingData;

class PlayerInitializer : public InitializerBase {
public:
    void Construct(const GeneralSettingData& settings);
    void Initialize() override;

private:
    Ref<const GeneralSettingData> settings_;
};

}  // namespace city
