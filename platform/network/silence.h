#pragma once

namespace ovra5::platform {

/// A network that has gone silent would go unnoticed by a TCP socket for as long as nothing is sent, and then for a
/// quarter of an hour. After this call the connection breaks within a minute instead.
void watchForSilence(int socket);

}  // namespace ovra5::platform
