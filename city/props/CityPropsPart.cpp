#include "city/core/GeneralSettings.h"
#include "city/ground/FootprintGrid.h"
#include "city/props/PropBodies.h"
#include "city/props/PropsAuthoring.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/road/TrafficLightObject.h"
#include "city/run/CityBuilder.h"
#include "engine/scene/AssetsIn.h"

namespace city {

namespace {

constexpr float AroundPosts = 8;  // metres that stay free of them

// The templates that ask for a place there, in the order of their names.
std::vector<const PropsAuthoring*> KerbProps() {
    std::vector<const PropsAuthoring*> props;
    for (const std::string& path : TemplatePathsIn("Props")) {
        const SceneObject* object = Assets::LoadTemplate(path);
        const auto* prop = object ? object->Get<PropsAuthoring>() : nullptr;
        if (prop && prop->kerbSpacing > 0) props.push_back(prop);
    }
    return props;
}

void LineKerbs(CityBuilder& city, const PropsAuthoring& prop, const FootprintGrid& crossings, SceneObject& parent) {
    constexpr Vec2 Room{0.7f, 0.9f};  // deeper than any of them: long vehicles swing over the kerb
    constexpr float Leeway = 4;       // metres that one may move along the kerb to find a free spot
    const float spacing = std::max(prop.kerbSpacing, Leeway);
    for (const Ring& kerb : city.Layout()->Kerbs) {
        float next = prop.kerbStart;  // from where the edge begins
        for (size_t i = 0; i < kerb.size(); ++i) {
            const Edge edge = EdgeOf(kerb, i);
            while (next < edge.Length()) {
                if (crossings.Overlaps({.Center = edge.At(next), .Half = Room})) {
                    next += Leeway;
                    continue;
                }
                const auto spot = city.TakeSpot({.Size = Room, .Near = AtHeight(edge.At(next)), .Within = Leeway});
                if (spot) city.Stage().Copy(prop.Owner(), &parent).SetPositionAndRotation(spot->Position, spot->Rotation);
                next += spacing;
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
    for (const PropsAuthoring* prop : KerbProps()) LineKerbs(city, *prop, crossings, props);
    if (!city.Settings().propsPhysics || city.Settings().PellowSimulation()) return;
    auto& bodies = city.Stage().Create("Props", &city.Root()).Add<PropBodies>();
    for (const PropsAuthoring* prop : city.SubScene().GetAllInChildren<PropsAuthoring>()) bodies.Add(*prop);
}

}  // namespace city
