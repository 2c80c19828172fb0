// The managed side of Action in callbackholders.h.
using System;
using System.Reflection;
using System.Runtime.InteropServices;
using System.Text;
using Microsoft.Win32.SafeHandles;

[assembly: AssemblyTitle("ovra5ctmCLI")]

namespace ovra5.core.platform {

/// Owns a native function object, and lives as long as the delegate that is bound to it. As a SafeHandle it frees the
/// function once, and never while that runs.
sealed class FnWrapper : SafeHandleZeroOrMinusOneIsInvalid {
  const string Library = "ovra5ctm";
  const int LongestMessage = 256;

  enum Outcome { Returned, Empty, Threw }

  FnWrapper() : base(true) {}

  /// Called by native code. The function is taken over last, so that it stays the caller's when this throws.
  static Action wrap(IntPtr fn) {
    var wrapper = new FnWrapper();
    Action action = wrapper.invoke;
    wrapper.SetHandle(fn);
    return action;
  }

  void invoke() {
    var what = new byte[LongestMessage];
    Outcome outcome = ovra5ctmInvoke(this, what, what.Length);
    if (outcome == Outcome.Returned) return;
    string message = Encoding.UTF8.GetString(what).TrimEnd('\0');
    if (outcome == Outcome.Empty) throw new InvalidOperationException(message);
    throw new ExternalException(message);
  }

  protected override bool ReleaseHandle() {
    ovra5ctmRelease(handle);
    return true;
  }

  [DllImport(Library)] static extern Outcome ovra5ctmInvoke(FnWrapper fn, [Out] byte[] what, int room);
  [DllImport(Library)] static extern void ovra5ctmRelease(IntPtr fn);
}

}
