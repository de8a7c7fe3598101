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

private:
    FourPlanes middles_;
    __m128 halfSize_{};
};

}  // namespace engine
