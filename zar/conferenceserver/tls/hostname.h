// Whether a certificate was issued for the host that we meant to reach.
#pragma once

#include <string_view>

struct stack_st_X509;
struct x509_st;

/// Letter case is ignored. A "*" anywhere in `dnsName` stands for the rest of one label, which may be nothing.
bool ZarCsTlsCertCompareHostName(std::string_view hostName, std::string_view dnsName);

/// Compares the certificate's DNS names, then its common names. A numeric host is compared as text like any other; the
/// certificate's IP entries don't count. Where an authority of the chain may vouch for some names only, the common
/// names don't count either: OpenSSL doesn't hold that limit against them when there are DNS names.
bool ZarCsTlsCertVerifySubjectAltNameDns(const x509_st* certificate, std::string_view hostName,
                                         const stack_st_X509* chain = nullptr);
