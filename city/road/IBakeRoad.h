#pragma once

namespace city {

// Road objects that check themselves and fill in what can be computed, before a scene becomes a city.
class IBakeRoad {
public:
    virtual void Bake() = 0;

protected:
    ~IBakeRoad() = default;
};

}  // namespace city
