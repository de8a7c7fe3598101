/*
 * Builds the seats of a car from one position per row, given for the right side and mirrored for
 * the left. Each seat gets its door side, the angles at which its person rises and two foot
 * targets; the finished list then goes to one CarSlots on the hull.
 */
#include "city/npc/CarSeats.h"

#include "city/npc/CarSlots.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

// A foot stays in the car, however far its owner leans out.
SceneObject& AddFoot(SceneObject& seat, std::string name, float x) {
    SceneObject& foot = seat.GetStage().Create(std::move(name), &seat);
    foot.SetLocalPosition({x, -0.25f, 0.25f});
    return foot;
}

CarSlot& AddSeat(SceneObject& hull, const Vec3& rightSeat, int side) {
    constexpr float Inwards = 0.4f, BetweenFeet = 0.2f;
    constexpr float AcrossFrom = 200, AcrossTo = 340;  // degrees: who sits on the right and looks there shoots over the roof
    const float sign = static_cast<float>(side);
    SceneObject& object = hull.GetStage().Create(side > 0 ? "Right seat" : "Left seat", &hull);
    object.SetLocalPosition({rightSeat.x * sign, rightSeat.y, rightSeat.z});
    auto& seat = object.Add<CarSlot>();
    seat.side = side;
    // The left seat mirrors the range: 360 - 340 = 20 up to 360 - 200 = 160.
    seat.minRestrictedAngle = side > 0 ? AcrossFrom : 360 - AcrossTo;
    seat.maxRestrictedAngle = side > 0 ? AcrossTo : 360 - AcrossFrom;
    // Only Inwards changes sign. The right seat has its feet at -0.5 and -0.3, the left one at 0.3
    // and 0.5, so the left foot stays left of the right one in both.
    seat.leftFootIK = AddFoot(object, "Left foot", -sign * Inwards - BetweenFeet / 2);
    seat.rightFootIK = AddFoot(object, "Right foot", -sign * Inwards + BetweenFeet / 2);
    return seat;
}

}  // namespace

CarSlots& AddSeats(SceneObject& hull, std::span<const Vec3> rows) {
    std::vector<Ref<CarSlot>> all;
    for (const Vec3& row : rows)
        for (const int side : {-1, 1}) all.emplace_back(AddSeat(hull, row, side));
    auto& slots = hull.Add<CarSlots>();
    slots.carSlots = std::move(all);
    // Since each row adds its left seat first, the driver sits on the left of the first row.
    if (!slots.carSlots.empty()) slots.driverSlot = slots.carSlots.front();
    return slots;
}

}  // namespace city
