#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <string>
#include <vector>

// What the converter sees of an outside road tool: components on scene objects, with these interfaces.
namespace city {

enum class RSGenType : int { Default, SplineRoad, Crossing, CustomPrefab };

class IRoadObject {
public:
    virtual ~IRoadObject() = default;
    virtual SceneObject& RoadObject() const = 0;
    virtual RSGenType GenType() const = 0;

    const std::string& RoadName() const { return RoadObject().Name(); }
    Vec3 Position() const { return RoadObject().Position(); }
    Quat Rotation() const { return RoadObject().Rotation(); }
};

class ISplineRoad : public IRoadObject {
public:
    RSGenType GenType() const final { return RSGenType::SplineRoad; }
    virtual float Width() const = 0;
    virtual int LaneCount() const = 0;  // of both directions together; 0: it does not say
    // A crossing, another road, or null.
    virtual Component* StartConnectionObject() const = 0;
    virtual Component* EndConnectionObject() const = 0;
    virtual std::vector<Vec3> Points() const = 0;  // in the world, and dense enough to be driven along
    virtual bool IsAvailable() const = 0;
};

class ICrossingRoad : public IRoadObject {
public:
    RSGenType GenType() const final { return RSGenType::Crossing; }
};

// A piece of road for which there is a template, see RSPrefabBinding.
class ICustomPrefabRoad : public IRoadObject {
public:
    RSGenType GenType() const final { return RSGenType::CustomPrefab; }
};

template <typename Interface>
class RoadWrapperBase : public Component, public Interface {
public:
    SceneObject& RoadObject() const override { return Owner(); }
};

}  // namespace city
