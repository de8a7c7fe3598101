#pragma once

#include "engine/render/Mesh.h"

#include <optional>

namespace engine {

enum class Sex : uint8_t { Man, Woman };
enum class HairStyle : uint8_t { Bald, Receding, Cropped, Short, Curly, Bob, Long, Ponytail, Bun };
enum class FacialHair : uint8_t { None, Moustache, Beard };
enum class TopGarment : uint8_t { TShirt, Shirt, Sweater, Hoodie, Jacket, Suit, Coat, Uniform };
enum class LegGarment : uint8_t { Trousers, Leggings, Shorts, Skirt };
enum class Footwear : uint8_t { Shoes, Trainers, Boots };
enum class Headwear : uint8_t { None, Cap, Beanie, Hat, PeakedCap, Hood };
enum class Bag : uint8_t { None, Backpack, Satchel };
enum class TintedGarment : uint8_t { None, Top, Legs, Headwear };

// All that makes one person look unlike another.
struct PersonLook {
    engine::Sex Sex = Sex::Man;
    float Height = 1.75f;
    float Build = 0.3f;  // 0 is slim, 1 is heavy
    float Age = 30;      // the old stoop a little, and go grey
    Color Skin = Rgb(0xA57A60);
    HairStyle Hair = HairStyle::Short;
    engine::FacialHair FacialHair = FacialHair::None;
    Color HairColor = Rgb(0x33251C);
    bool Glasses = false;
    TopGarment Top = TopGarment::Sweater;
    Color TopColor = Rgb(0x2C3A55);
    Color UnderColor = Rgb(0xC4C2BA);  // of the shirt that an open top shows
    std::optional<Color> Tie;
    LegGarment Legs = LegGarment::Trousers;
    Color LegColor = Rgb(0x34363A);
    std::optional<Color> Tights;  // below a skirt or shorts
    Footwear Shoes = Footwear::Shoes;
    Color ShoeColor = Rgb(0x262220);
    engine::Headwear Headwear = Headwear::None;
    Color HeadwearColor = Rgb(0x34363A);
    engine::Bag Bag = Bag::None;
    Color BagColor = Rgb(0x4A3626);
    TintedGarment Tinted = TintedGarment::None;  // its colour is multiplied by the instance's tint
};

// Skinned meshes with the bones of Skeleton.h, at its height.
struct PersonMeshes {
    Mesh Near;   // about 2,000 triangles
    Mesh Crowd;  // under 800 vertices
    Mesh Far;    // some 120 triangles, over the same vertices
    Mesh Tiny;   // 24, over them too
};
PersonMeshes MakeMeshes(const PersonLook& look);

float ShoulderOf(const PersonLook& look);  // from the middle to the joint, at the skeleton's height

}  // namespace engine
