#include "city/core/DefaultWorldUtils.h"

#include "engine/base/Log.h"

namespace city::DefaultWorldUtils::detail {

void ReportExisting(std::string_view operation, std::string_view system) {
    Log::Information("DefaultWorldUtils. {} system {} already exist", operation, system);
}

bool ReportUnknown(std::string_view system) {
    Log::Error("DefaultWorldUtils. There is no system {} to switch", system);
    return false;
}

void ReportNoConfig(std::string_view config, int count) {
    Log::Error("DefaultWorldUtils. {} entities hold {}, expected one", count, config);
}

}  // namespace city::DefaultWorldUtils::detail
