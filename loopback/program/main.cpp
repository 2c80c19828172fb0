// ktlite-loopback: a whole meeting service on this machine. Runs until the end of the input or an interrupt.
#include <csignal>
#include <exception>
#include <iomanip>
#include <iostream>
#include <optional>
#include <sstream>

#include "base/bytes/random.h"
#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "loopback/conferencing/conferencing.h"
#include "loopback/meetingrooms/meetingrooms.h"
#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "loopback/speech/speech.h"
#include "loopback/webapis.h"
#include "loopback/xmppserver/xmppserver.h"
#include "zar/xmpp/stream/connect.h"

namespace {

// Where a visitor goes when a command names no room, and the room of every account printed here.
constexpr char kOpenRoom[] = "room-1", kXmppRoom[] = "lounge";
// The constructor maps this port to the one on which the relay really listens.
constexpr std::uint16_t kRelayPortBehindProxies = 443;

constexpr char kCommands[] = R"(
  invite [ROOM]    prints a new invitation: to room-1, to room-2 (password "sesame") or to room-3 (with a lobby)
  admit            lets in whoever waits in the lobby
  account [NAME]   prints a new account of the conferencing portal
)";

/// Scripts take a name and its value apart where there are two blanks.
void print(const char* name, const std::string& value) {
  // The longest name, "Conferencing portal", has 19 characters, which leaves the two blanks that
  // scripts look for. A name of 20 or more would need a greater width.
  constexpr int kNameWidth = 21;
  std::cout << std::left << std::setw(kNameWidth) << name << value << '\n';
}

/// For clients that have only a host and a token. Any number of them may use the same one.
struct XmppMeetings {
  // Reads the token while it builds the server, so the token has to be declared before the server.
  explicit XmppMeetings(const loopback::Credentials& certificate)
      : server(certificate, {.accounts = {{"visitor_loopback", token}}}) {}

  const std::string token = loopback::tenantTokenOf("visitor@loopback", ZarRandomText(20));
  // Declared before the rooms, which need its component port and its secret to connect. They are
  // also destroyed before it.
  loopback::XmppServer server;
  // Shared by the rooms' TCP connection to the server and their UDP media.
  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  loopback::MeetingRooms rooms{
      {.stream = ZarXmppComponentStreamConstruct(
           {.host = "127.0.0.1", .port = server.ports().component, .tcp = ZarTcpTransportConstruct(engine)},
           "muc.localhost", server.componentSecret()),
       .clock = std::make_shared<ovra5::TimerService>(),
       .media = {{{ZarUdpTransportConstruct(engine), "127.0.0.1", 0, nullptr}, 0}}}};
};

// Owns every server of the run. The constructor connects them with each other, introduce prints
// what a client needs, and run then carries out one line of input at a time.
class Program {
 public:
  Program() {
    // Has to happen before introduce makes the first invitation, so that the state already knows
    // where the signalling listens.
    service_.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling_.secureAddress(); });
    service_.mapProxyPort(kRelayPortBehindProxies, conferencing_.relay().port());
    conferencing_.serve(service_.meetings());
    if (!loopback::XmppServer::isInstalled()) return;
    try {
      // If this throws, the optional stays empty, and introduce leaves out the three XMPP lines.
      xmpp_.emplace(service_.certificate());
    } catch (const std::exception& error) {
      std::cerr << error.what() << '\n';  // all the rest works without it
    }
  }

  /// Scripts read the first block, up to the empty line.
  void introduce() {
    // Kept for two uses: it is printed, and the second curl example below carries the proof made
    // from it.
    const auto invitation = service_.invite(kOpenRoom);
    print("Portal", service_.portalUrl());
    print("Meeting service", service_.meetingUrl());
    print("Invitation", invitation);
    print("Signalling", signalling_.secureAddress());
    print("Web proxy", "127.0.0.1:" + std::to_string(service_.proxyPort()));
    printAccount("A visitor");
    if (xmpp_) {
      print("XMPP server", "localhost:" + std::to_string(xmpp_->server.ports().wss));
      print("Token", xmpp_->token);
      print("XMPP room", kXmppRoom);
    }
    print("Authority", service_.authorityFile());

    const auto curl = "  curl --cacert " + service_.authorityFile() + ' ';
    // The line break at the start makes the empty line that ends the first block. The endl at the
    // end flushes, so that a script at the other end of a pipe needn't wait for it.
    std::cout
        << "\nThe portal knows \"user\" with the password \"secret\", and the PIN code 1111. Programs that use the\n"
        << "engine believe the service when SSL_CERT_FILE names its authority. From another terminal:\n\n"
        << curl << service_.portalUrl() << "/api/ktlite/user/ -d 'action_login_with_account&id=user&pw=secret'\n"
        << curl << service_.meetingUrl()
        << " -d 'action_StartConferenceSession&volatileToken=" << loopback::proofOf(invitation) << "'\n"
        << kCommands << std::endl;
  }

  void run(const std::string& line) {
    std::istringstream words(line);
    std::string command, argument;
    // The first word is the command and the rest of the line its argument, blanks included:
    // "account Ann Lee" asks for an account named "Ann Lee". Without a rest the argument stays
    // empty, and the defaults below apply.
    std::getline(words >> command >> std::ws, argument);
    if (command == "invite") {
      invite(argument.empty() ? kOpenRoom : argument);
    } else if (command == "admit") {
      signalling_.admit();
    } else if (command == "account") {
      printAccount(argument.empty() ? "A visitor" : argument);
    } else if (!command.empty()) {
      // An unknown word shows the list of commands; an empty line does nothing.
      std::cout << kCommands << '\n';
    }
    std::cout.flush();
  }

 private:
  void invite(const std::string& room) {
    // Asked beforehand, so that a mistyped name gets a sentence as its answer and never reaches
    // the service's invite.
    const bool exists = service_.meetings().with([&](loopback::State& state) { return state.rooms.contains(room); });
    std::cout << (exists ? service_.invite(room) : "There is no room \"" + room + '"') << '\n';
  }

  /// For a client that comes by another meeting service.
  void printAccount(const std::string& displayName) {
    const auto access = conferencing_.grant(displayName, kOpenRoom);
    print("Conferencing portal", access.portalAddress);
    print("Account", access.user);
    print("Password", access.password);
    print("Room key", access.roomKey);
  }

  // The first member, because the constructors of the next three read from it. It is destroyed
  // after them too.
  loopback::Service service_;
  loopback::Signalling signalling_{service_.meetings(), service_.tls()};
  loopback::Speech speech_{service_.meetings(), service_.tls()};
  loopback::Conferencing conferencing_{service_.certificate()};
  std::optional<XmppMeetings> xmpp_;
};

}  // namespace

// The try covers the whole body, so a server that can't start also ends in a message and exit code
// 1.
int main() try {
  // The braces set all fields to zero, SA_RESTART among them. A signal therefore interrupts the
  // blocked read instead of resuming it, getline fails, the loop ends, and the program's
  // destructor runs.
  struct sigaction end {};
  end.sa_handler = [](int) {};  // ends the wait for a line, so that the service clears its files away
  sigaction(SIGINT, &end, nullptr);
  sigaction(SIGTERM, &end, nullptr);

  Program program;
  program.introduce();
  for (std::string line; std::getline(std::cin, line);) program.run(line);
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
