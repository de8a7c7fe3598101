#pragma once

#include <optional>
#include <string>

namespace engine {

class Store;

// Random tokens of one kind, each of which stands for an owner until it runs out. The store keeps only their hashes.
// Times are seconds since 1970.
class Tokens {
public:
    // An owner's oldest tokens give way to new ones beyond `mostOfOneOwner`.
    Tokens(Store& store, std::string kind, double lifetime, int mostOfOneOwner = 16);

    std::string Issue(const std::string& owner, double now);
    // All that the owner still has begin their lifetime again, also one that ran out while nobody could renew it.
    void Renew(const std::string& owner, double now);
    std::optional<std::string> OwnerOf(const std::string& token, double now) const;
    std::optional<std::string> Redeem(const std::string& token, double now);  // the same, and it works no second time

private:
    Store& store_;
    std::string kind_;
    double lifetime_;
    int mostOfOneOwner_;
};

double SecondsSince1970();

}  // namespace engine
