// Lets a managed application take alive checks and join requests from a browser. requests.h says what is served.
using System;
using System.Reflection;

[assembly: AssemblyTitle("libktlitehttpdwrapper")]

namespace libktlitehttpdwrapper {

/// Any other number means that the process is out of threads or descriptors.
public enum KtHTTPDStart { OK = 0, IPV4_ERROR = 1, IPV6_ERROR = 2 }

/// A field that the request lacks is empty; bytes that aren't UTF-8 arrive as U+FFFD.
public class JoinConferenceInfoCli {
  public string token;
  public string portalURI;
  public string entryMethod;
  public string defaultDisplayName;
  public string password;
}

/// Called on the listener's thread; other requests wait meanwhile. Any web page can read the answers. When an operation
/// throws, its request gets status 500 and the listener goes on.
public interface IKtHttpdEventSinkCli {
  uint OnAliveResponse();

  /// Don't trust the fields: a web page of any origin, and any program on this computer, can post to a local port. Ask
  /// the user before joining, and send no credentials to a portal because it is named here.
  bool OnRequestJoinConfernce(JoinConferenceInfoCli joinConferenceInfo);
}

/// Keeps its sink alive, so a sink that refers to its wrapper keeps both until Dispose. Every operation may be called
/// from any thread and from inside the sink; after Dispose the others throw ObjectDisposedException.
public class HttpdWrapper : IDisposable {
  const ushort DefaultPort = 21920;

  readonly NativeListener requestListener = NativeListener.Create();

  /// Without a sink, or with a null one, the answers are 0 and no.
  public HttpdWrapper() {}

  public HttpdWrapper(IKtHttpdEventSinkCli sink) {
    try {
      if (sink != null) requestListener.SetEventSink(sink);
    } catch {
      requestListener.Dispose();
      throw;
    }
  }

  public KtHTTPDStart HTTPDStart() => HTTPDStart(DefaultPort);

  /// Listens on 127.0.0.1 and ::1. One that listens already moves to this port; an error changes nothing.
  public KtHTTPDStart HTTPDStart(ushort port) => requestListener.Start(port);

  /// Frees the port. A request that is in the sink still gets its answer, and is waited for two seconds at most.
  public void HTTPDStop() => requestListener.Stop();

  /// Lets go of the sink, then of the listener, which stops.
  public void Dispose() {
    requestListener.Dispose();
    GC.SuppressFinalize(this);
  }
}

}
