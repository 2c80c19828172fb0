#include "zar/conferenceserver/tls/hostname.h"

#include <openssl/x509v3.h>

#include <algorithm>

#include "base/bytes/anycase.h"
#include "base/bytes/bytes.h"
#include "zar/conferenceserver/tls/context.h"

namespace {

bool matches(std::string_view hostName, const ASN1_STRING* entry) {
  const auto name = ZarAsText({ASN1_STRING_get0_data(entry), static_cast<std::size_t>(ASN1_STRING_length(entry))});
  if (ZarCsTlsCertCompareHostName(hostName, name)) return true;
  ZAR_LOG(ZarCsTlsLog, Debug, "TlsCertCompareHostName: comparison failed (hostName=%.*s, dnsName=%.*s).",
          static_cast<int>(hostName.size()), hostName.data(), static_cast<int>(name.size()), name.data());
  return false;
}

bool hasDnsName(const X509* certificate, std::string_view hostName) {
  const std::unique_ptr<GENERAL_NAMES, decltype(&GENERAL_NAMES_free)> names(
      static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)),
      GENERAL_NAMES_free);
  for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
    const GENERAL_NAME* name = sk_GENERAL_NAME_value(names.get(), i);
    if (name->type == GEN_DNS && matches(hostName, name->d.dNSName)) return true;
  }
  return false;
}

bool hasCommonName(const X509* certificate, std::string_view hostName) {
  const X509_NAME* subject = X509_get_subject_name(certificate);
  for (int i = -1; (i = X509_NAME_get_index_by_NID(subject, NID_commonName, i)) >= 0;)
    if (matches(hostName, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, i)))) return true;
  return false;
}

bool hasNameConstraints(const stack_st_X509* chain) {
  for (int i = 0; chain && i < sk_X509_num(chain); ++i)
    if (X509_get_ext_by_NID(sk_X509_value(chain, i), NID_name_constraints, -1) >= 0) return true;
  return false;
}

}  // namespace

bool ZarCsTlsCertCompareHostName(std::string_view hostName, std::string_view dnsName) {
  if (hostName.empty()) return false;
  for (const char wanted : dnsName) {
    if (wanted == '*') {
      hostName.remove_prefix(std::min(hostName.find('.'), hostName.size()));
    } else if (!hostName.empty() && ZarLowerCase(hostName.front()) == ZarLowerCase(wanted)) {
      hostName.remove_prefix(1);
    } else {
      return false;
    }
  }
  return hostName.empty();
}

bool ZarCsTlsCertVerifySubjectAltNameDns(const X509* certificate, std::string_view hostName,
                                         const stack_st_X509* chain) {
  return certificate &&
         (hasDnsName(certificate, hostName) || (!hasNameConstraints(chain) && hasCommonName(certificate, hostName)));
}
