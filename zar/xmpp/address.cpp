/*
 * Normalizes the node and the domain of an address separately, each with its own stringprep
 * profile, and joins them again with the untouched resource.
 */
#include "zar/xmpp/address.h"

#include <stringprep.h>

#include <cstdlib>
#include <memory>

namespace {

std::string prepare(const std::string& text, const char* profile) {
  char* prepared = nullptr;
  if (stringprep_profile(text.c_str(), &prepared, profile, static_cast<Stringprep_profile_flags>(0)) != STRINGPREP_OK)
    return text;
  // The library allocates the result, which has to be freed once it is copied.
  const std::unique_ptr<char, decltype(&std::free)> owner(prepared, std::free);
  return prepared;
}

}  // namespace

std::string ZarXmppAddressNormalize(const std::string& address) {
  // An '@' after the slash belongs to the resource: "host/a@b" has no node.
  const auto slash = address.find('/'), at = address.substr(0, slash).find('@');
  const std::string resource = slash == address.npos ? "" : address.substr(slash);
  const std::string domain = prepare(ZarXmppDomain(address), "Nameprep");
  return (at == address.npos ? domain : prepare(address.substr(0, at), "Nodeprep") + '@' + domain) + resource;
}
