#include "platform/process/process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "platform/process/wait.h"

namespace ovra5::platform {
namespace {

std::vector<char*> pointersTo(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const auto& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

std::vector<std::string> withOwnEnvironment(std::vector<std::string> entries) {
  for (char** own = environ; *own; ++own) {
    const std::string_view entry = *own, name = entry.substr(0, entry.find('=') + 1);
    if (std::ranges::none_of(entries, [&](const auto& given) { return given.starts_with(name); }))
      entries.emplace_back(entry);
  }
  return entries;
}

std::string contentOf(int descriptor, std::size_t from = 0) {
  std::string content;
  char piece[16384];
  for (ssize_t size; (size = pread(descriptor, piece, sizeof piece, from + content.size())) > 0;)
    content.append(piece, size);
  return content;
}

sockaddr_in loopbackAt(std::uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

}  // namespace

Process::Process(const std::vector<std::string>& command, const std::vector<std::string>& environment)
    : output_(memfd_create("output", MFD_CLOEXEC)), errors_(memfd_create("errors", MFD_CLOEXEC)) {
  const auto entries = withOwnEnvironment(environment);
  const auto arguments = pointersTo(command), variables = pointersTo(entries);
  int input[2], failure[2];
  // The input is a socket, so that writing to a program that has ended raises no signal.
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, input) != 0 || pipe2(failure, O_CLOEXEC) != 0 ||
      (id_ = fork()) < 0)
    throw std::runtime_error("no process");
  if (id_ == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    dup2(input[0], STDIN_FILENO);
    dup2(output_, STDOUT_FILENO);
    dup2(errors_, STDERR_FILENO);
    close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);  // or a connection that we close stays open here
    execvpe(arguments[0], arguments.data(), variables.data());
    _exit(static_cast<int>(::write(failure[1], "!", 1)));
  }
  close(input[0]);
  close(failure[1]);
  input_ = input[1];
  char mark = 0;
  const bool failed = read(failure[0], &mark, 1) == 1;
  close(failure[0]);
  if (failed) {
    wait();
    throw std::runtime_error("can't run " + command.front() + ": is its package installed?");
  }
}

Process::~Process() {
  signal(SIGKILL);
  wait();
  closeInput();
  close(output_);
  close(errors_);
}

void Process::write(std::string_view text) {
  if (send(input_, text.data(), text.size(), MSG_NOSIGNAL) != std::ssize(text))
    throw std::runtime_error("the program doesn't read: " + errors());
}

void Process::closeInput() {
  if (input_ >= 0) close(std::exchange(input_, -1));
}

std::string Process::output() const { return contentOf(output_); }
std::string Process::errors() const { return contentOf(errors_); }

std::optional<std::string> Process::readLine(std::chrono::milliseconds limit) {
  std::optional<std::string> line;
  waitFor(
      [&] {
        const bool hasEnded = wait({}).has_value();
        const std::string rest = contentOf(output_, linesEnd_);
        if (const auto end = rest.find('\n'); end != std::string::npos) {
          line = rest.substr(0, end);
          linesEnd_ += end + 1;
        }
        return line || hasEnded;
      },
      limit);
  return line;
}

void Process::signal(int number) {
  if (!status_) kill(id_, number);
}

std::optional<int> Process::wait(std::chrono::milliseconds limit) {
  waitFor(
      [this] {
        int status = 0;
        if (!status_ && waitpid(id_, &status, WNOHANG) == id_)
          status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        return status_.has_value();
      },
      limit);
  return status_;
}

std::string run(const std::vector<std::string>& command, const std::vector<std::string>& environment) {
  Process process(command, environment);
  process.closeInput();
  if (process.wait(std::chrono::minutes(1)) != 0)
    throw std::runtime_error(command.front() + " failed: " + process.errors());
  return process.output();
}

std::uint16_t freePort() {
  const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = loopbackAt(0);
  socklen_t size = sizeof address;
  const bool bound = bind(probe, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
                     getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size) == 0;
  close(probe);
  if (!bound) throw std::runtime_error("no free port");
  return ntohs(address.sin_port);
}

bool isListening(std::uint16_t port) {
  const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address = loopbackAt(port);
  const bool connected = connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  close(probe);
  return connected;
}

}  // namespace ovra5::platform
