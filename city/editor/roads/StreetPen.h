#pragma once

#include "city/editor/roads/RoadTools.h"

namespace engine {
class DrawList;
}

namespace city {

// Draws a street click by click. A click on the free node of a segment lets the street begin or end before that node,
// and one on its own first node closes it to a ring.
class StreetPen {
public:
    void Begin();
    void Continue(RoadSegmentCreator& street);  // each click lengthens it at its nearer end
    void Click(RoadTools& tools, const PointerRay& pointer, const TrafficNode* node);
    void End(RoadTools& tools);

    bool IsDrawing() const { return isDrawing_; }
    RoadSegmentCreator* Street() const;  // null until it has two points
    void Draw(DrawList& list, const PointerRay& pointer) const;

private:
    void Add(RoadTools& tools, const Vec3& point);

    bool isDrawing_ = false, continues_ = false;
    std::vector<Vec3> points_;
    Ref<RoadSegmentCreator> street_;
    Ref<const TrafficNode> joined_;
};

}  // namespace city
