#pragma once

// For .cpp files that describe their types. Headers never need it.
#include "engine/scene/Assets.h"
#include "engine/scene/FieldTypes.h"
#include "engine/scene/Fields.h"

// COMPONENT(HealthAuthoring) { field("maxHp", &HealthAuthoring::maxHp).Range(1, 1000); }
#define COMPONENT(Type) DESCRIBE_TYPE_(Type, Component)
#define ASSET(Type) DESCRIBE_TYPE_(Type, Asset)
// A plain struct that fields may hold: RECORD(LightStateInfo) { field("Duration", &LightStateInfo::Duration).Unit("s"); }
#define RECORD(Type) DESCRIBE_TYPE_(Type, Record)
