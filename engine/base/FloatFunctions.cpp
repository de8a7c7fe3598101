// The C library's releases round these functions of floats differently, and one such bit makes another city of the same seed.
// So these take their place in the whole program, its libraries included. What is rounded from a double is the same everywhere.
#include <cmath>

#define ROUNDED_FROM_DOUBLE(function) \
    extern "C" float function##f(float x) noexcept { return static_cast<float>(function(static_cast<double>(x))); }

ROUNDED_FROM_DOUBLE(acos)
ROUNDED_FROM_DOUBLE(asin)
ROUNDED_FROM_DOUBLE(atan)
ROUNDED_FROM_DOUBLE(expm1)
ROUNDED_FROM_DOUBLE(log10)
ROUNDED_FROM_DOUBLE(log1p)
ROUNDED_FROM_DOUBLE(tan)
ROUNDED_FROM_DOUBLE(tanh)

extern "C" float atan2f(float y, float x) noexcept {
    return static_cast<float>(atan2(static_cast<double>(y), static_cast<double>(x)));
}
