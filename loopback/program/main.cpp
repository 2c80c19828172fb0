// ktlite-loopback: a meeting service on this machine, with a meeting in "room-1" that can be filled from the keyboard.
// Runs until the end of the input or an interrupt.
#include <csignal>
#include <exception>
#include <iostream>
#include <sstream>

#include "loopback/extras/extras.h"
#include "loopback/service.h"
#include "loopback/webapis.h"

namespace {

constexpr char kCommands[] = R"(
  join ID NAME       somebody joins            camera ID on|off   has a picture
  leave ID           and leaves                share ID on|off    shares a screen
  write ID TEXT      writes in the chat        speak ID           speaks, and is shown before the others
  invite             prints a new invitation
)";

void run(const std::string& line, loopback::Extras& extras, loopback::Service& service) {
  std::istringstream words(line);
  std::string command, id, rest;
  words >> command >> id;
  std::getline(words >> std::ws, rest);
  if (command == "join") return extras.join(id, rest);
  if (command == "leave") return extras.leave(id);
  if (command == "camera") return extras.setCamera(id, rest == "on");
  if (command == "share") return extras.setShare(id, rest == "on");
  if (command == "speak") return extras.speak(id);
  if (command == "write") return extras.write(id, rest);
  if (command == "invite") {
    std::cout << service.invite("room-1") << std::endl;
  } else if (!command.empty()) {
    std::cout << kCommands << std::endl;
  }
}

/// Scripts read the first block, up to the empty line.
void introduce(loopback::Service& service, const loopback::Signalling& signalling) {
  const auto invitation = service.invite("room-1");
  const auto curl = "  curl --cacert " + service.authorityFile() + ' ';
  std::cout << "Portal           " << service.portalUrl() << '\n'
            << "Meeting service  " << service.meetingUrl() << '\n'
            << "Invitation       " << invitation << '\n'
            << "Signalling       " << signalling.secureAddress() << '\n'
            << "Web proxy        127.0.0.1:" << service.proxyPort() << '\n'
            << "Authority        " << service.authorityFile() << "\n\n"
            << "The portal knows \"user\" with the password \"secret\", and the PIN code 1111. Programs that use the\n"
            << "engine believe the service when SSL_CERT_FILE names its authority. From another terminal:\n\n"
            << curl << service.portalUrl() << "/api/ktlite/user/ -d 'action_login_with_account&id=user&pw=secret'\n"
            << curl << service.meetingUrl()
            << " -d 'action_StartConferenceSession&volatileToken=" << loopback::proofOf(invitation) << "'\n"
            << kCommands << std::endl;
}

}  // namespace

int main() {
  struct sigaction end {};
  end.sa_handler = [](int) {};  // ends the wait for a line, so that the service clears its files away
  sigaction(SIGINT, &end, nullptr);
  sigaction(SIGTERM, &end, nullptr);

  loopback::Service service;
  loopback::Signalling signalling(service.meetings(), service.tls());
  service.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling.secureAddress(); });
  loopback::Extras extras(service.meetings(), signalling, "room-1");
  introduce(service, signalling);
  for (std::string line; std::getline(std::cin, line);) {
    try {
      run(line, extras, service);
    } catch (const std::exception& error) {
      std::cout << error.what() << std::endl;
    }
  }
}
