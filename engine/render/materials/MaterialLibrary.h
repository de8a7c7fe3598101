#pragma once

#include "engine/render/Material.h"

#include <unordered_map>

namespace engine {

// The materials of one peer, by id.
class MaterialLibrary : public std::enable_shared_from_this<MaterialLibrary> {
public:
    // With the named materials of the current stage. Main thread only.
    static MaterialLibrary& Current();

    Material* TryFind(MaterialId id) const;  // any thread may call
    Material& Find(MaterialId id) const;     // any thread may call; the plain material for an unknown id
    void Enter(Material& material, MaterialId id);
    void Remove(const Material& material);

private:
    void MakeNamed();
    void LoadContent();

    std::unordered_map<MaterialId, Material*> materials_;
    std::vector<std::unique_ptr<Material>> named_;
};

}  // namespace engine
