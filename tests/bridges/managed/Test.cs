// The little of a test framework that the C# programs need.
using System;
using System.Diagnostics;
using System.Runtime.CompilerServices;
using System.Threading;

static class Test {
  static int failures;

  public static int Run(params Action[] tests) {
    foreach (var test in tests) {
      Console.WriteLine(test.Method.Name);
      test();
    }
    return failures == 0 ? 0 : 1;
  }

  public static void Equal<T>(T actual, T expected, [CallerLineNumber] int line = 0) {
    if (Equals(actual, expected)) return;
    Interlocked.Increment(ref failures);
    Console.WriteLine($"  FAILED in line {line}: \"{actual}\" should be \"{expected}\"");
  }

  /// What the action throws, or null.
  public static Exception Thrown(Action action) {
    try {
      action();
      return null;
    } catch (Exception error) {
      return error;
    }
  }

  /// Stacks are scanned conservatively: an object that is to be collected may only be touched by a thread that ends.
  public static void Aside(Action action) {
    var thread = new Thread(() => action());
    thread.Start();
    thread.Join();
  }

  public static void Collect() {
    GC.Collect();
    GC.WaitForPendingFinalizers();
  }

  /// Collects until it is so, or until patience ends.
  public static bool Eventually(Func<bool> condition) {
    for (var clock = Stopwatch.StartNew(); clock.Elapsed.TotalSeconds < 20; Thread.Sleep(10)) {
      Collect();
      if (condition()) return true;
    }
    return false;
  }
}
