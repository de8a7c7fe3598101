#pragma once

#include <memory>

namespace engine {

class MeshList;
class Texture;

// What lies behind the pages of the interface. One room says what that is, in a .cpp file: BACKDROP(CityBackdrop);
// It is made when a page is first drawn on a stage, and goes again once its picture is taken.
class Backdrop {
public:
    virtual ~Backdrop() = default;
    virtual void Fill(MeshList& list, float aspect) const = 0;  // from Begin to Finish

    // Null in a program without a backdrop. It is drawn before the next picture.
    static const Texture* Picture();

    // For the renderer: when the picture was asked for and is not taken yet, what it is to show.
    static std::unique_ptr<Backdrop> TakeOrder();

    struct Entry {
        explicit Entry(std::unique_ptr<Backdrop> (*make)());
    };
};

#define BACKDROP(Type)                                     \
    static const ::engine::Backdrop::Entry backdrop##Type( \
        []() -> std::unique_ptr<::engine::Backdrop> { return std::make_unique<Type>(); })

}  // namespace engine
