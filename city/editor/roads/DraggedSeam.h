#pragma once

#include "city/road/DrawnEnd.h"
#include "city/road/StreetSeam.h"

#include <array>

namespace city {

// Where a drawn street goes on as another one, a designer drags the place as if both were one street. Along the street, the
// place where they meet moves. Aside, both bend, and short streets between two long ones come along as they are.
class DraggedSeam {
public:
    static std::optional<DraggedSeam> At(TrafficNode& end);  // none where no drawn street goes on from that end of another
    static std::optional<DraggedSeam> Of(RoadSegmentCreator& piece);  // a short street, such as that which closes a ring

    void MoveTo(const Vec3& position);                         // as near to it as there is room
    const std::string& Obstacle() const { return obstacle_; }  // why it came no nearer; empty: it is there

private:
    struct Part {
        Ref<RoadSegmentCreator> Street;
        std::vector<Vec3> Line;  // before the drag
    };
    // A long street, which bends. Its line begins at the end that comes along.
    struct Side {
        Ref<TrafficNode> End;
        size_t Part = 0;
        std::vector<Vec3> Line;
        float Room = 0;  // metres of it that may bend
    };
    struct Bends {
        Vec3 Place;  // of what was grabbed
        Quat Turn;
        std::array<std::vector<Vec3>, 2> Lines = {};  // each from the end of its side to where that stays as it is
        std::array<float, 2> Metres = {};             // from the old end to there
    };

    bool Begin(Object& grabbed, const DrawnEnd& end, const DrawnEnd& next);
    DrawnEnd EndOf(const Side& side) const;
    bool AddSide(Side& side, DrawnEnd end);
    void MeasureRoom(Side& side) const;
    std::optional<Bends> FindBends(const Vec3& position) const;
    std::optional<Bends> BendWithin(float reach, const Vec3& position) const;
    std::vector<std::vector<Vec3>> LinesWith(const Bends& bends) const;
    void Lay(const std::vector<std::vector<Vec3>>& lines);  // one for each part

    Vec3 start_{0, 0, 0}, along_{0, 0, 1};  // of what was grabbed, and the direction from the first side to the second
    std::optional<StreetSeam> seam_;
    bool staysOnLine_ = false, isBent_ = false;
    std::vector<Part> parts_;
    std::array<Side, 2> sides_;
    std::vector<std::pair<Ref<TrafficNode>, Ref<TrafficNode>>> joints_;
    std::string obstacle_;
};

}  // namespace city
