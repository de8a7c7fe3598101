/*
 * Makes reads and writes of a location into jobs of the current user, and accepts only the
 * statuses that the database gives.
 */
#include "engine/hosting/Url.h"
#include "engine/services/client/Jobs.h"

namespace engine::ProfileDatabase {

namespace {

std::string PathOf(std::string_view location) {
    std::string path = "/db/";
    // Escaped letter by letter, so that the slashes between the parts of a location stay slashes.
    for (const char& letter : location) path += letter == '/' ? "/" : UrlEscaped({&letter, 1});
    return path;
}

std::optional<std::string> RecordIn(const HttpResponse& response) {
    // A missing record is a result and not a failure. Other statuses but 200 throw, so a strange
    // answer is not taken for an empty profile.
    if (response.Status == 204) return std::nullopt;
    if (response.Status != 200) throw std::bad_optional_access();
    return response.Body;
}

// A redirection, or a page of some other server, has stored nothing.
std::monostate ExpectStored(const HttpResponse& response) {
    if (response.Status != 204) throw std::bad_optional_access();
    return {};
}

}  // namespace

Task<std::optional<std::string>> Read(const std::string& location) {
    return StartTask(JobOfUser({.Kind = ServiceCall::Read, .Method = "GET", .Path = PathOf(location)}), RecordIn);
}

Task<std::monostate> Write(const std::string& location, std::string json) {
    return StartTask(
        JobOfUser({.Kind = ServiceCall::Write, .Method = "PUT", .Path = PathOf(location), .Body = std::move(json)}),
        ExpectStored);
}

}  // namespace engine::ProfileDatabase
