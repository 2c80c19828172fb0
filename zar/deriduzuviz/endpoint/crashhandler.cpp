#include "zar/deriduzuviz/endpoint/crashhandler.h"

#include <execinfo.h>
#include <unistd.h>

#include <csignal>
#include <iterator>

#include "base/zarlog/writer.h"

namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
constexpr int kMostFrames = 64;

/// Makes only async-signal-safe calls. The signal's default action is already restored (SA_RESETHAND): a fault meets it
/// when the instruction is repeated, but a signal that somebody has sent must be raised again.
void onCrash(int signal, siginfo_t* cause, void*) {
  if (const int log = ZarLogFileDescriptor(); log >= 0) {
    constexpr char kTitle[] = "CrashHandler: \n";
    void* frames[kMostFrames];
    if (write(log, kTitle, sizeof kTitle - 1) > 0) backtrace_symbols_fd(frames, backtrace(frames, kMostFrames), log);
  }
  if (cause->si_code <= 0) raise(signal);
}

/// Gives the thread a signal stack: one that has overflown can't hold the handler. Never freed, as the thread lives on.
void provideStack() {
  constexpr std::size_t kSize = 64 << 10;
  stack_t present{};
  if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE)) return;
  static char* const memory = new char[kSize];
  const stack_t provided{memory, 0, kSize};
  sigaltstack(&provided, nullptr);
}

}  // namespace

void DarodCrashHandlerInstall() {
  void* first[1];
  backtrace(first, 1);  // the first call loads a library, which a handler may not do
  provideStack();
  struct sigaction handler {};
  handler.sa_sigaction = onCrash;
  handler.sa_flags = SA_SIGINFO | SA_ONSTACK | static_cast<int>(SA_RESETHAND);
  for (const int signal : kSignals) {
    struct sigaction present {};
    if (sigaction(signal, nullptr, &present) == 0 && !(present.sa_flags & SA_SIGINFO) && present.sa_handler == SIG_DFL)
      sigaction(signal, &handler, nullptr);
  }
}

void DarodCrashHandlerRemove() {
  for (const int signal : kSignals) {
    struct sigaction present {};
    if (sigaction(signal, nullptr, &present) == 0 && (present.sa_flags & SA_SIGINFO) && present.sa_sigaction == onCrash)
      std::signal(signal, SIG_DFL);
  }
}
