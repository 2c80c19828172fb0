// Writes the stack to the log when the process dies of a fault.
#pragma once

/// Only for signals that have no handler yet, since a managed runtime needs its own. Afterwards the signal takes its
/// default action, so a core is still dumped.
void DarodCrashHandlerInstall();
/// Restores the default actions. A handler that somebody has installed in place of this one stays.
void DarodCrashHandlerRemove();
