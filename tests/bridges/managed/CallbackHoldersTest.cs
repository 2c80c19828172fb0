using System;
using System.Runtime.InteropServices;
using System.Threading;
using static Test;

static class CallbackHoldersTest {
  static int Main() => Run(TheDelegateOutlivesItsAction, AssigningReleasesTheOldFunction, NativeErrorsAreThrownHere,
                           CopiesOfAPointerAreIndependent, NativeCodeKeepsAnObjectThatItIsGiven,
                           ActionsAreMadeWhileTheCollectorRuns, AStaticActionOutlivesTheRuntime);

  static Action kept;

  static void TheDelegateOutlivesItsAction() {
    IntPtr action = newAction(0);
    Collect();
    Aside(() => (kept = DelegateOf(pointerOf(action)))());
    Equal(calls(0), 1);

    deleteAction(action);
    Collect();
    Equal(copies(0), 1);
    Aside(() => kept());
    Equal(calls(0), 2);

    kept = null;
    Equal(IsFreedOnce(0), true);
  }

  static void AssigningReleasesTheOldFunction() {
    IntPtr action = newAction(1);
    Aside(() => assignAction(action, 2));
    Equal(IsFreedOnce(1), true);
    Aside(() => DelegateOf(pointerOf(action))());
    Equal($"{calls(1)} {calls(2)} {copies(2)}", "0 1 1");
    deleteAction(action);
    Equal(IsFreedOnce(2), true);
  }

  static void NativeErrorsAreThrownHere() {
    string[] expected = { "InvalidOperationException: bad_function_call", "ExternalException: no caméra",
                          "ExternalException: Unknown native exception" };
    for (int i = 0; i < expected.Length; ++i) {
      IntPtr action = newAction(-1 - i);
      Exception error = Thrown(DelegateOf(pointerOf(action)));
      Equal($"{error?.GetType().Name}: {error?.Message}", expected[i]);
      deleteAction(action);
    }
  }

  static void CopiesOfAPointerAreIndependent() {
    IntPtr action = newAction(3), none = newPointer(), first = IntPtr.Zero, second = IntPtr.Zero;
    Equal(isObject(none), false);
    Aside(() => {
      first = copyPointer(pointerOf(action));
      second = copyPointer(first);
      assignPointer(second, second);
    });
    deleteAction(action);
    assignPointer(first, none);
    Collect();
    Equal(isObject(first), false);
    Aside(() => {
      assignPointer(none, second);
      deletePointer(second);
    });
    Collect();
    Aside(() => DelegateOf(none)());
    Equal($"{calls(3)} {copies(3)}", "1 1");
    Equal(isObject(none), true);
    Equal(isObject(first), false);

    deletePointer(none);
    deletePointer(first);
    Equal(IsFreedOnce(3), true);
  }

  sealed class Loan {
    public static int Returned;
    ~Loan() { Interlocked.Increment(ref Returned); }
  }

  static void NativeCodeKeepsAnObjectThatItIsGiven() {
    IntPtr kept = IntPtr.Zero;
    Aside(() => {
      GCHandle handle = GCHandle.Alloc(new Loan());
      kept = newPointerLike(GCHandle.ToIntPtr(handle));
      handle.Free();
    });
    Collect();
    Equal($"{isObject(kept)} {Loan.Returned}", "True 0");
    Aside(() => Equal(GCHandle.FromIntPtr(handleOf(kept)).Target is Loan, true));
    deletePointer(kept);
    Eventually(() => Loan.Returned == 1);
    Equal(Loan.Returned, 1);
  }

  static void ActionsAreMadeWhileTheCollectorRuns() {
    var native = new Thread(() => Equal(churn(4), 0));
    native.Start();
    while (!native.Join(1)) GC.Collect();
    Equal(IsFreedOnce(4), true);
  }

  static void AStaticActionOutlivesTheRuntime() => keepUntilExit();

  static Action DelegateOf(IntPtr pointer) => (Action)GCHandle.FromIntPtr(handleOf(pointer)).Target;

  static bool IsFreedOnce(int number) {
    Eventually(() => copies(number) <= 0);
    Collect();
    return copies(number) == 0;
  }

  const string Host = "test_nativehost";
  [DllImport(Host)] static extern int calls(int number);
  [DllImport(Host)] static extern int copies(int number);
  [DllImport(Host)] static extern IntPtr newAction(int kind);
  [DllImport(Host)] static extern void assignAction(IntPtr action, int kind);
  [DllImport(Host)] static extern void deleteAction(IntPtr action);
  [DllImport(Host)] static extern IntPtr pointerOf(IntPtr action);
  [DllImport(Host)] static extern IntPtr newPointer();
  [DllImport(Host)] static extern IntPtr newPointerLike(IntPtr handle);
  [DllImport(Host)] static extern IntPtr copyPointer(IntPtr other);
  [DllImport(Host)] static extern void assignPointer(IntPtr pointer, IntPtr other);
  [DllImport(Host)] static extern void deletePointer(IntPtr pointer);
  [DllImport(Host)] static extern IntPtr handleOf(IntPtr pointer);
  [DllImport(Host)] static extern bool isObject(IntPtr pointer);
  [DllImport(Host)] static extern int churn(int number);
  [DllImport(Host)] static extern void keepUntilExit();
}
