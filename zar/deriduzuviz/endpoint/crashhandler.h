// Writes the stack to the log when the process dies of a fault.
#pragma once

/// For the signals that have no handler yet: a managed runtime lives by its own. The signal then takes its course, so a
/// core is still dumped.
void DarodCrashHandlerInstall_();
/// Also where another handler has been put on top, which stays.
void DarodCrashHandlerRemove_();
