// The envelope around the portal's messages, and what its faults mean.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes/secret.h"
#include "base/xml/record.h"
#include "zar/portal/status.h"

/// The whole document, with its declaration. The message is one of those that the envelope's schema names.
ZarSecretText ZarPortalSoapWrite(const xml::AnyRecord& message);
/// Empty when the text is no envelope, or has no message.
xml::AnyRecord ZarPortalSoapRead(std::string_view text);

/// AnswerNotParsed unless the text is a fault with a detail, or at least with a known fault string.
ZarPortalStatus ZarPortalSoapReadFault(std::string_view text);
