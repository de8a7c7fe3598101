/*
 * Turns hard blows against a vehicle into lasting dents in its meshes. The peer that simulates the
 * vehicle measures a blow in OnContactEnter and hands it to the server, which appends it to the
 * networked list dents. Clients compare that list with shown_, the part they have already drawn,
 * and bend their points by what is new. When Repair empties the list the shape doesn't snap back:
 * OnFrame eases the points home over the following frames.
 */
#include "game/vehicles/VehicleMeshesDeformation.h"

#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/Stage.h"
#include "game/vehicles/Vehicle.h"

namespace game {

COMPONENT(VehicleMeshesDeformation) {
    using T = VehicleMeshesDeformation;
    field("UseMeshesDeformation", &T::UseMeshesDeformation);
    field("meshes", &T::meshes).Help("What gets the dents: its own mesh, and those of objects right below it");
    field("impactDamage", &T::impactDamage).Range(0, 100);
    field("deformationRadius", &T::deformationRadius).Range(0, 10).Unit("m").Help("Around a blow");
    field("maxDeformation", &T::maxDeformation).Range(0, 10).Unit("m").Help("Of any point, by all blows");
    field("minVelocity", &T::minVelocity).Range(0, 100).Unit("m/s");
    field("delayTimeDeform", &T::delayTimeDeform).Range(0, 10).Unit("s").Help("From one dent to the next");
    field("vertsRestoreSpeed", &T::vertsRestoreSpeed).Range(0, 100).Unit("1/s");
    field("minVertsDistanceToRestore", &T::minVertsDistanceToRestore).Range(0, 1).Unit("m");
    field("layersToIgnore", Named<Layers::Names>(&T::layersToIgnore)).Help("What leaves no dents");
}
NETWORKED(VehicleMeshesDeformation, "VehicleMeshesDeformation") {
    net.Variable(&VehicleMeshesDeformation::dents);
    net.Command<&VehicleMeshesDeformation::CmdDent>();
}

namespace {

constexpr size_t MostDents = 40;                        // after so many it looks as bad as it can
constexpr float FurthestPoint = 20, FastestBlow = 300;  // metres; m/s: beyond that it is a lie

}  // namespace

// Blows

void VehicleMeshesDeformation::OnContactEnter(const Contact& contact) {
    const double now = GetStage().Time.Now().Elapsed;
    if (!UseMeshesDeformation || !Vehicle::IsSimulatedHere(Owner()) || contact.Points.empty() || now < nextTimeDeform_) return;
    // The layer's bit is picked out of the mask: with a mask of 8 and layer 3, 8 >> 3 & 1 is 1,
    // and the contact is ignored.
    if (layersToIgnore >> contact.Other->Owner().Layer() & 1) return;
    const ContactPoint& first = contact.Points.front();
    const Vec3 blow = first.Normal * Dot(contact.RelativeVelocity, first.Normal);  // scraping along leaves no dent
    if (Length(blow) <= minVelocity) return;
    // Set after the test of the speed, so a light touch doesn't use up the delay and hide a hard
    // blow right behind it.
    nextTimeDeform_ = now + delayTimeDeform;
    // Kept in the vehicle's own space, so the dent stays at its place on the body wherever the
    // vehicle goes.
    const Dent dent{Owner().ToLocal(first.Point), Conjugate(Owner().Rotation()) * blow};
    if (isServer()) CmdDent(dent);
    else Send<&VehicleMeshesDeformation::CmdDent>(dent);
}

void VehicleMeshesDeformation::CmdDent(const Dent& dent) {
    if (!UseMeshesDeformation || dents->size() >= MostDents) return;
    if (Length(dent.Point) > FurthestPoint || Length(dent.Velocity) > FastestBlow) return;
    std::vector<Dent> all = dents;
    all.push_back(dent);
    dents = std::move(all);
}

void VehicleMeshesDeformation::Repair() {
    if (isServer()) dents = std::vector<Dent>();
}

// Their look

void VehicleMeshesDeformation::DeformationMesh(std::vector<Vec3>& points, const std::vector<Vec3>& originals,
                                               const Dent& dent) const {
    constexpr float Share = 0.02f;  // s
    for (size_t i = 0; i < points.size(); ++i) {
        const float distance = Distance(points[i], dent.Point);
        if (distance > deformationRadius) continue;
        // The push fades in a straight line towards the edge of the radius. With a radius of 1 m,
        // an impactDamage of 1 and a blow of 10 m/s, a point 0.5 m away moves 10 * 0.02 * 0.5 =
        // 0.1 m.
        points[i] += dent.Velocity * (Share * (deformationRadius - distance) * impactDamage);
        const Vec3 moved = points[i] - originals[i];
        if (Length(moved) > maxDeformation) points[i] = originals[i] + Normalized(moved) * maxDeformation;
    }
}

void VehicleMeshesDeformation::Prepare() {
    for (const Ref<MeshRenderer>& renderer : meshes) {
        // Entries without a renderer or a known mesh are left out. If none remains, bodies_ stays
        // empty and Show tries again at the next change.
        const Meshes::Entry* entry = renderer ? Meshes::Find(renderer->OwnMesh()) : nullptr;
        if (!entry) continue;
        Body& body = bodies_.emplace_back(Body{.Renderer = renderer});
        for (const MeshVertex& vertex : entry->Shape.Vertices) body.Originals.push_back(vertex.Position);
        body.Wanted = body.Shown = body.Originals;
    }
}

// The wheels go on turning about their axles.
void VehicleMeshesDeformation::Apply(Body& body) {
    const MeshId id = body.Renderer->OwnMesh();
    const std::vector<MeshVertex>& vertices = Meshes::Find(id)->Shape.Vertices;
    for (size_t i = 0; i < vertices.size(); ++i) {
        if (vertices[i].Surface == Surface::Wheel || vertices[i].Surface == Surface::SteeredWheel)
            body.Shown[i] = body.Originals[i];
    }
    Meshes::MoveVertices(id, body.Shown);
}

void VehicleMeshesDeformation::Show() {
    if (bodies_.empty()) Prepare();
    // Dents act on points that earlier ones have moved, so their order counts. If shown_ is still
    // the beginning of the list, the new ones go on top; otherwise the points start from their
    // originals and the whole list is replayed.
    const bool isNewer = dents->size() >= shown_.size() && std::equal(shown_.begin(), shown_.end(), dents->begin());
    const size_t first = isNewer ? shown_.size() : 0;
    for (Body& body : bodies_) {
        if (!isNewer) body.Wanted = body.Originals;
        // Dents are relative to this object, the points of a mesh below it to that object, so its
        // offset is taken off first.
        const Vec3 place = &body.Renderer->Owner() == &Owner() ? Zero : body.Renderer->Owner().LocalPosition();
        for (size_t i = first; i < dents->size(); ++i)
            DeformationMesh(body.Wanted, body.Originals, {(*dents)[i].Point - place, (*dents)[i].Velocity});
        // After a repair Shown keeps its dents here, and OnFrame starts to restore from them.
        if (dents->empty()) continue;
        body.Shown = body.Wanted;
        Apply(body);
    }
    isRestoring_ = dents->empty();
    shown_ = dents;
}

void VehicleMeshesDeformation::OnFrame() {
    if (!isClient()) return;
    const size_t before = shown_.size();
    if (*dents != shown_) Show();
    // The first frame only clears isNew_, so dents that were there before this client looked
    // aren't reported as fresh ones.
    const bool isFresh = !std::exchange(isNew_, false) && shown_.size() > before;
    if (isFresh) OnDented(shown_.back());
    if (!isRestoring_) return;
    isRestoring_ = false;
    const float share = std::min(1.0f, vertsRestoreSpeed * GetStage().Time.Now().Delta);
    for (Body& body : bodies_) {
        for (size_t i = 0; i < body.Shown.size(); ++i) {
            body.Shown[i] = Lerp(body.Shown[i], body.Originals[i], share);
            // One point that is still too far away keeps the whole restoring going for another
            // frame.
            isRestoring_ |= Distance(body.Shown[i], body.Originals[i]) > minVertsDistanceToRestore;
        }
        Apply(body);
    }
}

}  // namespace game
