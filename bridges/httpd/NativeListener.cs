// The managed side of exports.cpp.
using System;
using System.Runtime.InteropServices;
using System.Text;
using Microsoft.Win32.SafeHandles;

namespace libktlitehttpdwrapper {

/// The native listener with its sink. As a SafeHandle it is released once, and never under a call that is running.
sealed class NativeListener : SafeHandleZeroOrMinusOneIsInvalid {
  const string Library = "ktlite-httpd";
  const long SinkFailed = -1;

  EventHandler atExit;

  NativeListener() : base(true) {}

  public static NativeListener Create() {
    var listener = ktHttpdCreate();
    if (listener.IsInvalid) throw new OutOfMemoryException();
    AppDomain.CurrentDomain.ProcessExit += listener.atExit = Disposer(new WeakReference(listener));
    return listener;
  }

  /// A process doesn't end before the native threads that have called managed code, so the listener's has to end first.
  static EventHandler Disposer(WeakReference listener) => delegate { ((IDisposable)listener.Target)?.Dispose(); };

  public void SetEventSink(IKtHttpdEventSinkCli sink) {
    var strong = GCHandle.Alloc(sink);
    var managed = new ManagedSink { handle = GCHandle.ToIntPtr(strong), alive = alive, join = join, free = free };
    if (ktHttpdSetEventSink(this, ref managed)) return;
    strong.Free();
    throw new OutOfMemoryException();
  }

  public KtHTTPDStart Start(ushort port) => ktHttpdStart(this, port);

  public void Stop() => ktHttpdStop(this);

  protected override bool ReleaseHandle() {
    AppDomain.CurrentDomain.ProcessExit -= atExit;
    ktHttpdRelease(handle);
    return true;
  }

  // Native code calls these for as long as the process runs, so they must never be collected.
  static readonly AliveFunction alive = Alive;
  static readonly JoinFunction join = Join;
  static readonly FreeFunction free = Free;

  static long Alive(IntPtr sink) => Ask(sink, target => target.OnAliveResponse());

  static long Join(IntPtr sink, IntPtr info) => Ask(sink, target => target.OnRequestJoinConfernce(Read(info)) ? 1 : 0);

  static void Free(IntPtr sink) => GCHandle.FromIntPtr(sink).Free();

  /// An exception that reached the native caller would end the process.
  static long Ask(IntPtr sink, Func<IKtHttpdEventSinkCli, long> question) {
    try {
      return question((IKtHttpdEventSinkCli)GCHandle.FromIntPtr(sink).Target);
    } catch {
      return SinkFailed;
    }
  }

  static JoinConferenceInfoCli Read(IntPtr info) {
    Func<int, string> field = index => Decode(Marshal.ReadIntPtr(info, index * IntPtr.Size));
    return new JoinConferenceInfoCli {
      token = field(0), portalURI = field(1), entryMethod = field(2), defaultDisplayName = field(3), password = field(4)
    };
  }

  /// Not Marshal.PtrToStringAnsi, which throws on a bad byte.
  static string Decode(IntPtr text) {
    int length = 0;
    while (Marshal.ReadByte(text, length) != 0) ++length;
    var bytes = new byte[length];
    Marshal.Copy(text, bytes, 0, length);
    string decoded = Encoding.UTF8.GetString(bytes);
    Array.Clear(bytes, 0, length);
    return decoded;
  }

  delegate long AliveFunction(IntPtr sink);
  delegate long JoinFunction(IntPtr sink, IntPtr info);
  delegate void FreeFunction(IntPtr sink);

  [StructLayout(LayoutKind.Sequential)]
  struct ManagedSink {
    public IntPtr handle;
    public AliveFunction alive;
    public JoinFunction join;
    public FreeFunction free;
  }

  [DllImport(Library)] static extern NativeListener ktHttpdCreate();
  [DllImport(Library)] [return: MarshalAs(UnmanagedType.I1)]
  static extern bool ktHttpdSetEventSink(NativeListener listener, ref ManagedSink sink);
  [DllImport(Library)] static extern KtHTTPDStart ktHttpdStart(NativeListener listener, ushort port);
  [DllImport(Library)] static extern void ktHttpdStop(NativeListener listener);
  [DllImport(Library)] static extern void ktHttpdRelease(IntPtr listener);
}

}
