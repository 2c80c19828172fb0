// The protocol that a schema of packets describes: its root has the attributes srcUri, dstUri and version, and its
// items are requests and responses, numbered by the attribute transactionId.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <variant>

#include "base/xml/xml.h"
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/protocol.h"
#include "zar/protocolstack/remoteentity.h"

/// A request or response record on its way through the stack. The record belongs to whoever made the message.
template <class Record>
struct ZarXmlMessage final : ZarMessage {
  // Keeps only a reference and a view, so the record and the element's name must both outlive the
  // message.
  ZarXmlMessage(Record& record, std::string_view element) : record(record), element(element) {}

  void write(std::string& out, std::uint32_t number) override {
    // The number is written into the caller's record itself, replacing whatever stood there, so
    // that the request and its response can be matched.
    record.transactionId = number;
    // The element stands inside a packet that is written elsewhere, so what it contains declares its own namespace.
    xml::write(record, out, {.shortNames = true, .element = element, .xmlns = ""});
  }

  Record& record;
  const std::string_view element;
};

// The packet type must supply the variant Items and the positions kRequest and kResponse of its
// two alternatives.
template <class Packet>
class DorUdavoZedirezu final : public ZarProtocol {
 public:
  using Request = std::variant_alternative_t<Packet::kRequest, typename Packet::Items>;
  using Response = std::variant_alternative_t<Packet::kResponse, typename Packet::Items>;
  // Stamped on outgoing packets and demanded exactly of incoming ones: a higher version is refused
  // just like a lower one.
  static constexpr std::uint32_t kVersion = 2;

  Envelope makeEnvelope(const std::string& source, const std::string& destination) const override {
    Packet packet;
    packet.srcUri = source;
    packet.dstUri = destination;
    packet.version = kVersion;
    std::string header = xml::write(packet, {.shortNames = true});
    // A packet without items is written and cut before its last tag, so that messages can be put
    // between the halves: from <p a="x"></p> come the header <p a="x"> and the trailer </p>. The
    // trailer must be copied before the header is shortened.
    const auto end = header.rfind('<');
    std::string trailer = header.substr(end);
    header.resize(end);
    return {std::move(header), std::move(trailer)};
  }

  std::unique_ptr<ZarPacketParser> createParser(std::function<void(ZarPacket&)> onPacket) const override {
    return std::make_unique<Parser>(std::move(onPacket));
  }

 private:
  // Owns the parsed packet. The messages made while processing refer to records inside it.
  struct Received final : ZarPacket {
    explicit Received(Packet&& packet) : packet(std::move(packet)) {}

    const std::string& sourceUri() const override { return packet.srcUri; }

    void process(const std::shared_ptr<ZarRemoteEntity>& remote) override {
      const char* const peer = ZarRemoteEntityGetAddress(*remote).c_str();
      ZAR_LOG(ZarSignalingLog, Received, "%s<-%s", ZarRemoteEntityGetSourceUri(*remote).c_str(), peer);
      if (packet.version != kVersion) {
        ZAR_LOG(ZarSignalingLog, Error, "Received packet with incompatible version %u from %s. Version %u required.",
                packet.version, peer, kVersion);
        return;
      }
      // A packet that is empty or has the wrong version leaves the source URI as it was.
      if (packet.items.empty()) return;
      // The address the peer used for this side becomes its source URI. This comes before the
      // items, so that answers given while they are processed already go out under it.
      ZarRemoteEntityUpdateSourceUri(*remote, packet.dstUri);
      // Items are handled in the order in which they stand in the packet, and one that is neither
      // request nor response is passed over.
      for (auto& item : packet.items) {
        if (auto* request = std::get_if<Packet::kRequest>(&item)) {
          ZarXmlMessage<Request> message(*request, "request");
          ZarRemoteEntityProcessRequest(remote, request->transactionId, message);
        } else if (auto* response = std::get_if<Packet::kResponse>(&item)) {
          // The message lives only for this call, as does the one for a request above.
          ZarXmlMessage<Response> message(*response, "response");
          ZarRemoteEntityProcessResponse(*remote, response->transactionId, message);
        }
      }
    }

    Packet packet;
  };

  class Parser final : public ZarPacketParser {
   public:
    explicit Parser(std::function<void(ZarPacket&)> onPacket)
        : parser_([onPacket = std::move(onPacket)](Packet&& packet) {
            // The packet is moved into a local object, so the callback must finish with it before
            // returning and keep no reference to it.
            Received received(std::move(packet));
            onPacket(received);
          }) {}

    bool feed(std::string_view piece, bool last) override { return parser_.feed(piece, last); }
    const xml::ParseError& error() const override { return parser_.error(); }

   private:
    xml::StreamParser<Packet> parser_;
  };
};
