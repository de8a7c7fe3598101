/*
 * Keeps the materials of a peer in a map from id to bare pointer and finds them by id or name.
 * Recipes registered through Material::Named wait in a table; the first call of Current in a stage
 * builds materials from them, then loads the content folder, whose materials take over an id they
 * share with a recipe. A material made at run time joins when its Id is first asked for. The map
 * owns nothing, so a material's destructor takes its entry out.
 */
#include "engine/base/Log.h"
#include "engine/render/materials/MaterialLibrary.h"
#include "engine/render/materials/ValueFields.h"
#include "engine/render/meshes/Libraries.h"

#include <filesystem>
#include <map>
#include <set>

namespace engine {

ASSET(Material) {
    field("blend", &Material::blend);
    field("shader", &Material::shader).Help("A shader piece that moves the vertices");
    field("values", &Material::values).Help("Numbers, vectors and colours by name: _BaseColor, _EmissionColor, ...");
    field("textures", &Material::textures).Help("_MainTex, and those of the shader piece");
}

namespace {

// Made on first use, because Named objects in other files may register before the statics of this
// one exist. The keys are views, so a name must outlive the table, as a literal does.
std::map<std::string_view, Material::Recipe>& Recipes() {
    static std::map<std::string_view, Material::Recipe> recipes{{"", {}}};
    return recipes;
}

std::set<std::string> NamesInContent() {
    namespace fs = std::filesystem;
    const fs::path folder = fs::path(Assets::Root()) / "Materials";
    std::set<std::string> names;
    std::error_code error;
    // A missing folder gives no names instead of an exception. Names keep their subfolders:
    // Materials/Cars/Red.asset becomes Cars/Red.
    for (fs::recursive_directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
        if (file->path().extension() == ".asset") names.insert(file->path().lexically_relative(folder).replace_extension());
    }
    return names;
}

bool MeansSeeThrough(ValueId name, float value) {
    return (name == StandardValue::Mode && value >= 2) || (name == StandardValue::DestinationBlend && value == 10) ||
           (name == StandardValue::AlphaBlendOn && value != 0);
}

}  // namespace

MaterialLibrary& MaterialLibrary::Current() {
    static PerPeer<std::shared_ptr<MaterialLibrary>> library;
    static PerStage<bool> isFilled;
    if (!*library) *library = std::make_shared<MaterialLibrary>();
    // Marked before the filling, so that a call of Current from within it does not begin again. A
    // later stage of the same peer refills the same library.
    if (!std::exchange(*isFilled, true)) {
        (*library)->MakeNamed();
        if (Stage::FindCurrent()) (*library)->LoadContent();
    }
    return **library;
}

void MaterialLibrary::MakeNamed() {
    // Destroys what an earlier stage made from the recipes; the destructors take those entries out
    // of the map.
    named_.clear();
    for (const auto& [name, recipe] : Recipes()) {
        Material& material = *named_.emplace_back(std::make_unique<Material>());
        material.SetName(std::string(name));
        material.blend = recipe.Blending;
        material.shader = recipe.Shader;
        // A tint equal to the default stays unset, since BaseColor falls back to the same one.
        if (recipe.Tint != Material::Recipe().Tint) material.Set(StandardValue::BaseColor, recipe.Tint);
        if (recipe.Glow != 0) material.Set(StandardValue::Glow, recipe.Glow);
        Enter(material, MaterialNamed(name));
    }
}

// All at once, since an id does not tell its name and drawing threads cannot load.
void MaterialLibrary::LoadContent() {
    for (const std::string& name : NamesInContent()) {
        if (auto* material = Assets::Load<Material>("Materials/" + name)) Enter(*material, MaterialNamed(name));
    }
}

Material* MaterialLibrary::TryFind(MaterialId id) const {
    const auto found = materials_.find(id);
    return found == materials_.end() ? nullptr : found->second;
}

Material& MaterialLibrary::Find(MaterialId id) const {
    if (Material* material = TryFind(id)) return *material;
    WarnOfMissing(id);
    return *materials_.at(MaterialId::None);
}

void MaterialLibrary::Enter(Material& material, MaterialId id) {
    material.id_ = id;
    material.library_ = weak_from_this();
    materials_[id] = &material;
}

void MaterialLibrary::Remove(const Material& material) {
    // Another material may have taken over the id, as one from the content folder does from a
    // recipe. Its entry must stay.
    if (TryFind(*material.id_) == &material) materials_.erase(*material.id_);
}

Material::Named::Named(std::string_view name, const Recipe& recipe) {
    // The later recipe wins. An empty name counts as taken, because the table starts with one.
    const bool isNew = Recipes().insert_or_assign(name, recipe).second;
    if (!isNew) Log::Error("Two materials are called \"{}\". Give one of them another name.", name);
}

Material::~Material() {
    if (const auto library = library_.lock()) library->Remove(*this);
}

Material& Material::Find(std::string_view name) {
    if (Material* material = MaterialLibrary::Current().TryFind(MaterialNamed(name))) return *material;
    NoteName(name);
    return Find(MaterialNamed(name));
}

Material& Material::Find(MaterialId id) { return MaterialLibrary::Current().Find(id); }

MaterialId Material::Id() {
    MaterialLibrary& library = MaterialLibrary::Current();
    if (!id_) library.Enter(*this, NextCopyId<MaterialId>([&](MaterialId id) { return library.TryFind(id) != nullptr; }));
    return *id_;
}

std::shared_ptr<Material> Material::Copy() const {
    const auto copy = std::make_shared<Material>();
    copy->SetName(Name());
    copy->blend = blend;
    copy->shader = shader;
    copy->values = values;
    copy->textures = textures;
    // Enters the copy at once under an id of its own. Lookups by the name it shares still find
    // whatever was entered under that name.
    copy->Id();
    return copy;
}

std::optional<NamedValue> Material::Get(ValueId name) const {
    const NamedValue* value = values.Find(name);
    return value ? std::optional(*value) : std::nullopt;
}

Color Material::BaseColor() const { return Get(StandardValue::BaseColor).value_or(Recipe().Tint).AsColor(); }

Texture* Material::GetTexture(ValueId name) const {
    const Ref<Texture>* texture = textures.Find(name);
    return texture ? texture->Get() : nullptr;
}

Blend Material::Blending() const {
    // Opaque is also the answer when nothing was chosen, so the values may overrule it: a Mode of
    // 3 gives SeeThrough, a Mode of 1 alone stays Opaque.
    if (blend != Blend::Opaque) return blend;
    const auto isSwitch = [](const auto& entry) { return MeansSeeThrough(entry.first, entry.second.AsNumber()); };
    return std::ranges::any_of(values, isSwitch) ? Blend::SeeThrough : Blend::Opaque;
}

}  // namespace engine
