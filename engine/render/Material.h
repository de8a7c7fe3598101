#pragma once

#include "engine/render/MeshComponents.h"
#include "engine/render/Texture.h"
#include "engine/render/Values.h"

#include <memory>
#include <string>

namespace engine {

// What is not opaque is drawn last, from far to near, throws no shadow, and takes the base colour on all its surfaces.
enum class Blend : uint8_t { Opaque, SeeThrough, AddsLight };

// How a mesh is drawn, beyond the colours of its vertices. A material is named in a .cpp file, or it is content:
// content/Materials/Ghost.asset is "Ghost". A change shows on all that share it, and lasts as long as the stage.
//
//     MATERIAL("RedLamp", {Rgb(0xFF3020), 1});
//     std::shared_ptr<Material> mine = Material::Find("Ghost").Copy();
//     mine->Set("_BaseColor", Rgb(0xFF0000, 0.5f));
class Material final : public SettingsAsset, public std::enable_shared_from_this<Material> {
public:
    Blend blend = Blend::Opaque;
    std::string shader;  // the name of a ShaderPiece; none: the vertices stay where they are
    NamedValues values;
    Dictionary<ValueId, Ref<Texture>> textures;

    ~Material() override;
    // No name is the plain material, which leaves a mesh its colours. So is an unknown one, after one line in the log.
    static Material& Find(std::string_view name);
    static Material& Find(MaterialId id);

    MaterialId Id();  // what a MeshReference calls it
    // It has an id of its own, and goes when the last holder lets go.
    std::shared_ptr<Material> Copy() const;

    void Set(ValueId name, const NamedValue& value) { values[name] = value; }
    std::optional<NamedValue> Get(ValueId name) const;
    Color BaseColor() const;  // white unless it is set
    void SetTexture(ValueId name, Texture* texture) { textures[name] = texture; }
    Texture* GetTexture(ValueId name) const;
    Blend Blending() const;  // `blend`, or what the switches among the values say

    struct Recipe {
        Color Tint{1, 1, 1, 1};
        float Glow = 0;
        Blend Blending = Blend::Opaque;
        std::string_view Shader;
    };
    struct Named {
        Named(std::string_view name, const Recipe& recipe);
    };

private:
    friend class MaterialLibrary;
    std::optional<MaterialId> id_;
    std::weak_ptr<class MaterialLibrary> library_;
};

#define MATERIAL(name, ...) \
    static const ::engine::Material::Named MATERIAL_VARIABLE(__LINE__)(name, ::engine::Material::Recipe __VA_ARGS__)
#define MATERIAL_VARIABLE(line) MATERIAL_VARIABLE_2(line)
#define MATERIAL_VARIABLE_2(line) materialOfLine##line

}  // namespace engine
