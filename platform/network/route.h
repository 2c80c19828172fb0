// Which way packets leave this computer.
#pragma once

#include <string>

/// The interface by which packets from one numeric address to the other leave now. Empty when none can leave, and when
/// `local` isn't an address of this computer.
std::string ZarRouteGetInterface(const std::string& local, const std::string& remote);

/// Whether the interface has this address, or another one of the same network.
bool ZarRouteIsAtHome(const std::string& address, const std::string& interface);
