#pragma once

#include "engine/render/SceneCamera.h"
