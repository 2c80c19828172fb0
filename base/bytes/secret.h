// Passwords, PINs, tokens and keys are overwritten when they are released.
#pragma once

#include <string.h>

#include <string>

#include "base/bytes/bytes.h"

/// Overwrites all that a text or a list of bytes has room for, and leaves it empty.
template <class Container>
void ZarWipe(Container& secret) {
  secret.resize(secret.capacity());
  if (!secret.empty()) explicit_bzero(secret.data(), secret.size() * sizeof(*secret.data()));
  secret.clear();
}

/// A container that wipes what it held when it is assigned to or destroyed. Growing it piece by piece leaves copies
/// behind: reserve first.
template <class Container>
class ZarWiped : public Container {
 public:
  using Container::Container;
  ZarWiped() = default;
  ZarWiped(const Container& value) : Container(value) {}
  ZarWiped(Container&& value) noexcept : Container(std::move(value)) { ZarWipe(value); }
  ZarWiped(const ZarWiped&) = default;
  ZarWiped(ZarWiped&&) noexcept = default;
  ZarWiped& operator=(ZarWiped other) noexcept {
    ZarWipe(*this);
    this->swap(other);
    return *this;
  }
  ~ZarWiped() { ZarWipe(*this); }
};

using ZarSecretText = ZarWiped<std::string>;
using ZarSecretBytes = ZarWiped<ZarBytes>;
