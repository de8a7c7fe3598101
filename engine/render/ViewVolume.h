#pragma once

#include "engine/base/Maths.h"

#include <xmmintrin.h>

// Culling of balls, against four planes at a time.
namespace engine {

struct FourPlanes {
    __m128 X{}, Y{}, Z{}, W{};

    void Set(int index, const Vec4& plane);  // it need not be normalized
    __m128 DistancesTo(const Vec3& point) const { return (X * point.x + Y * point.y) + (Z * point.z + W); }
};

// What a camera sees: six planes that face inwards.
class ViewVolume {
public:
    explicit ViewVolume(const Mat4& viewProjection = Mat4(1));
    bool Touches(const Vec3& center, float radius) const {
        const __m128 least = _mm_min_ps(sides_.DistancesTo(center), ends_.DistancesTo(center));
        return _mm_movemask_ps(_mm_cmplt_ps(least, _mm_set1_ps(-radius))) == 0;
    }

    // Of a ball on its way from one point to another.
    bool Touches(const Vec3& from, const Vec3& to, float radius) const {
        const __m128 sides = _mm_max_ps(sides_.DistancesTo(from), sides_.DistancesTo(to));
        const __m128 ends = _mm_max_ps(ends_.DistancesTo(from), ends_.DistancesTo(to));
        return _mm_movemask_ps(_mm_cmplt_ps(_mm_min_ps(sides, ends), _mm_set1_ps(-radius))) == 0;
    }

private:
    FourPlanes sides_, ends_;
};

// The same for half the price, where there is no perspective: three planes through the middle of a box.
class ViewBox {
public:
    explicit ViewBox(const Mat4& viewProjection = Mat4(1));
    bool Touches(const Vec3& center, float radius) const {
        const __m128 fromMiddle = _mm_andnot_ps(_mm_set1_ps(-0.0f), middles_.DistancesTo(center));
        return _mm_movemask_ps(_mm_cmpgt_ps(fromMiddle, halfSize_ + radius)) == 0;
    }
    // Whether a ball lies within that share of the box, seen along its third axis.
    bool Holds(const Vec3& center, float radius, float share) const {
        const __m128 fromMiddle = _mm_andnot_ps(_mm_set1_ps(-0.0f), middles_.DistancesTo(center));
        return (_mm_movemask_ps(_mm_cmpgt_ps(fromMiddle + radius, halfSize_ * share)) & 3) == 0;
    }

private:
    FourPlanes middles_;
    __m128 halfSize_{};
};

}  // namespace engine
