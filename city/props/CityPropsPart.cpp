#include "city/core/GeneralSettings.h"
#include "city/ground/FootprintGrid.h"
#include "city/props/PropBodies.h"
#include "city/props/PropsAuthoring.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/road/TrafficLightObject.h"
#include "city/run/CityBuilder.h"

namespace city {

namespace {

struct KerbProp {
    std::string_view Template;
    float Spacing;  // metres of kerb for each
    float First;    // metres from where a kerb begins
};
constexpr KerbProp KerbProps[] = {{"Props/Hydrant", 110, 25}, {"Props/LitterBin", 150, 70}};
constexpr float AroundPosts = 8;  // metres that stay free of them

void LineKerbs(CityBuilder& city, const KerbProp& kind, const FootprintGrid& crossings, SceneObject& parent) {
    constexpr Vec2 Room{0.7f, 0.9f};  // deeper than any of them: long vehicles swing over the kerb
    constexpr float Leeway = 4;       // metres that one may move along the kerb to find a free spot
    const SceneObject* prop = Assets::LoadTemplate(kind.Template);
    if (!prop) return;
    for (const Ring& kerb : city.Layout()->Kerbs) {
        float next = kind.First;  // from where the edge begins
        for (size_t i = 0; i < kerb.size(); ++i) {
            const Edge edge = EdgeOf(kerb, i);
            while (next < edge.Length()) {
                if (crossings.Overlaps({.Center = edge.At(next), .Half = Room})) {
                    next += Leeway;
                    continue;
                }
                const auto spot = city.TakeSpot({.Size = Room, .Near = AtHeight(edge.At(next)), .Within = Leeway});
                if (spot) city.Stage().Copy(*prop, &parent).SetPositionAndRotation(spot->Position, spot->Rotation);
                next += kind.Spacing;
            }
            next -= edge.Length();
        }
    }
}

}  // namespace

// It comes late: props take what stops and benches have left of the kerb.
CITY_PART(Props, 90) {
    city.AddInitializer<PropsInitializer>();
    if (!city.Layout()) return;  // such a scene brings its own ground, and its own props
    FootprintGrid crossings;     // where people wait and long vehicles turn
    for (TrafficLightObject* post : city.SubScene().GetAllInChildren<TrafficLightObject>()) {
        MakeProp(*post);
        crossings.Add({.Center = FromAbove(post->Owner().Position()), .Half = Vec2(AroundPosts)});
    }
    for (const PedestrianNodeSeatSettings* seats : city.SubScene().GetAllInChildren<PedestrianNodeSeatSettings>())
        MakeProp(*seats);
    SceneObject& props = city.Stage().Create("Props", &city.SubScene());
    if (const SceneObject* lamp = Assets::LoadTemplate("Props/StreetLamp")) {
        for (const Thing& place : city.Layout()->Lamps)
            city.Stage().Copy(*lamp, &props).SetPositionAndRotation(place.Position, place.Rotation);
    }
    for (const KerbProp& kind : KerbProps) LineKerbs(city, kind, crossings, props);
    if (!city.Settings().propsPhysics || city.Settings().PellowSimulation()) return;
    auto& bodies = city.Stage().Create("Props", &city.Root()).Add<PropBodies>();
    for (const PropsAuthoring* prop : city.SubScene().GetAllInChildren<PropsAuthoring>())
        bodies.Add(*prop, /*canFall=*/city.Settings().propsDamageSystemSupport);
}

}  // namespace city
