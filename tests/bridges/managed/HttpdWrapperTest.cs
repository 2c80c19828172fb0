using System;
using System.Diagnostics;
using System.IO;
using System.Net;
using System.Net.Sockets;
using System.Text;
using libktlitehttpdwrapper;
using static Test;

static class HttpdWrapperTest {
  // Parallel runs compete for the default port. Its test comes late, when the runtime is warm, so that it takes the
  // port only briefly.
  static int Main() => Run(AnswersWithoutASink, ReportsATakenPort, SurvivesBadRequestsAndSinks, DisposeFreesPortAndSink,
                           DisposeFromInsideTheSink, AForgottenWrapperIsFinalised, ServesOnTheDefaultPort,
                           TheProcessEndsWhileItListens);

  class Sink : IKtHttpdEventSinkCli {
    public Func<uint> alive = () => uint.MaxValue;
    public Func<JoinConferenceInfoCli, bool> join = info => true;
    public uint OnAliveResponse() => alive();
    public bool OnRequestJoinConfernce(JoinConferenceInfoCli info) => join(info);
  }

  static void ServesOnTheDefaultPort() {
    string seen = null;
    HttpdWrapper wrapper = null;
    Aside(() => wrapper = new HttpdWrapper(new Sink { join = info => {
      seen = string.Join("|", info.token, info.portalURI, info.entryMethod, info.defaultDisplayName,
                         info.password ?? "null");
      return info.entryMethod == "guest";
    } }));
    using (wrapper) {
      Equal(Eventually(() => wrapper.HTTPDStart() == KtHTTPDStart.OK), true);  // another run may have the port
      Collect();
      Equal(Alive(21920), "200 4294967295");
      Equal(Join(21920, "token=t&portalURI=https%3A%2F%2Fportal.example&entryMethod=guest&password=p%26w" +
                        "&defaultDisplayName=" + Uri.EscapeDataString("山田 太郎")), "200 yes");
      Equal(seen, "t|https://portal.example|guest|山田 太郎|p&w");
      Equal(Join(21920, "entryMethod=member&token=a%FFb"), "200 no");
      Equal(seen, "a\uFFFDb||member||");
    }
  }

  static void AnswersWithoutASink() {
    foreach (var wrapper in new[] { new HttpdWrapper(), new HttpdWrapper(null) }) {
      using (wrapper) {
        ushort port = Start(wrapper);
        Equal(Alive(port), "200 0");
        Equal(Join(port, "token=t"), "200 no");
        wrapper.HTTPDStop();
        Equal(IsFree(port), true);
        Equal(wrapper.HTTPDStart(port), KtHTTPDStart.OK);
        Equal(Alive(port), "200 0");
      }
    }
  }

  static void ReportsATakenPort() {
    using (var wrapper = new HttpdWrapper()) {
      ushort port = Start(wrapper);
      wrapper.HTTPDStop();
      using (Occupy(IPAddress.Loopback, port)) Equal(wrapper.HTTPDStart(port), KtHTTPDStart.IPV4_ERROR);
      using (Occupy(IPAddress.IPv6Loopback, port)) Equal(wrapper.HTTPDStart(port), KtHTTPDStart.IPV6_ERROR);
      Equal(IsFree(port), true);
    }
  }

  static void SurvivesBadRequestsAndSinks() {
    var sink = new Sink { alive = () => { throw new IOException(); }, join = info => 1 / info.token.Length == 1 };
    using (var wrapper = new HttpdWrapper(sink)) {
      ushort port = Start(wrapper);
      Equal(Alive(port), "500");
      Equal(Join(port, "token="), "500");
      Equal(Join(port, new string('x', 100000)), "413");
      Equal(Alive(port, "evil.example"), "403");
      Equal(Join(port, "token=t"), "200 yes");
    }
  }

  static void DisposeFreesPortAndSink() {
    HttpdWrapper wrapper = null;
    WeakReference sink = null;
    Aside(() => wrapper = Watched(new Sink(), out sink));
    ushort port = Start(wrapper);
    Equal(Join(port, ""), "200 yes");
    wrapper.Dispose();
    Equal(IsFree(port), true);
    wrapper.Dispose();
    Equal(IsCollected(sink), true);
    Equal(Thrown(() => wrapper.HTTPDStart(port))?.GetType(), typeof(ObjectDisposedException));
    Equal(Thrown(wrapper.HTTPDStop)?.GetType(), typeof(ObjectDisposedException));
  }

  static void DisposeFromInsideTheSink() {
    ushort port = 0;
    WeakReference sink = null;
    Aside(() => {
      HttpdWrapper wrapper = null;  // only its own sink refers to it
      wrapper = Watched(new Sink { join = info => { wrapper.Dispose(); return IsFree(port); } }, out sink);
      port = Start(wrapper);
    });
    Collect();
    Equal(Join(port, ""), "200 yes");
    Equal(IsCollected(sink), true);
  }

  static void AForgottenWrapperIsFinalised() {
    ushort port = 0;
    WeakReference sink = null;
    Aside(() => Equal(Join(port = Start(Watched(new Sink(), out sink)), ""), "200 yes"));
    Equal(IsCollected(sink), true);
    Equal(IsFree(port), true);
  }

  static HttpdWrapper neverDisposed;

  static void TheProcessEndsWhileItListens() {
    neverDisposed = new HttpdWrapper(new Sink());
    Equal(Join(Start(neverDisposed), ""), "200 yes");
  }

  static HttpdWrapper Watched(Sink sink, out WeakReference watch) {
    watch = new WeakReference(sink);
    return new HttpdWrapper(sink);
  }

  static bool IsCollected(WeakReference watch) => Eventually(() => {
    bool isAlive = true;
    Aside(() => isAlive = watch.IsAlive);
    return !isAlive;
  });

  /// Below the ports that the system hands out, so that nobody takes it while the listener is stopped.
  static ushort Start(HttpdWrapper wrapper) {
    int first = 27500 + Process.GetCurrentProcess().Id % 250 * 20;
    for (var port = (ushort)first; port < first + 100; ++port)
      if (wrapper.HTTPDStart(port) == KtHTTPDStart.OK) return port;
    throw new IOException("No port is free");
  }

  static Socket Occupy(IPAddress address, ushort port) {
    var listener = new TcpListener(address, port);
    listener.Start();
    return listener.Server;
  }

  static bool IsFree(ushort port) => Thrown(() => {
    Occupy(IPAddress.Loopback, port).Close();
    Occupy(IPAddress.IPv6Loopback, port).Close();
  }) == null;

  static string Alive(ushort port, string host = "localhost") =>
      Ask(port, $"GET /alive HTTP/1.1\r\nHost: {host}\r\n\r\n");

  static string Join(ushort port, string form) =>
      Ask(port, "POST /join HTTP/1.1\r\nHost: localhost\r\nContent-Type: application/x-www-form-urlencoded\r\n" +
                $"Content-Length: {form.Length}\r\n\r\n{form}");

  /// Status and body, as in "200 yes".
  static string Ask(ushort port, string request) {
    using (var client = new TcpClient()) {
      client.Connect(IPAddress.Loopback, port);
      client.Client.Send(Encoding.ASCII.GetBytes(request));
      string response = new StreamReader(client.GetStream()).ReadToEnd();
      return (response.Substring(9, 4) + response.Substring(response.IndexOf("\r\n\r\n") + 4)).Trim();
    }
  }
}
