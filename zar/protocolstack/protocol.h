// What a signalling protocol brings to the protocol stack, and the tunnel that may carry its packets.
//
// A packet has a sender's and a receiver's URI and any number of requests and responses, each with a number. What they
// mean is the protocol's affair.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/xml/xml.h"

struct ZarRemoteEntity;

/// A request or a response. What the protocol gives to the stack it gets back as the same type.
class ZarMessage {
 public:
  virtual ~ZarMessage() = default;
  /// Appends the message's XML, which bears `number`.
  virtual void write(std::string& out, std::uint32_t number) = 0;
};

/// A packet that has arrived.
class ZarPacket {
 public:
  virtual ~ZarPacket() = default;
  virtual const std::string& sourceUri() const = 0;
  /// Hands each message to ZarRemoteEntityProcessRequest or ZarRemoteEntityProcessResponse.
  virtual void process(const std::shared_ptr<ZarRemoteEntity>& remote) = 0;
};

/// Reads the packets of one connection, piece by piece.
class ZarPacketParser {
 public:
  virtual ~ZarPacketParser() = default;
  /// `last` ends a packet. False when this piece spoilt it; the rest of the packet is then skipped.
  virtual bool feed(std::string_view piece, bool last) = 0;
  virtual const xml::ParseError& error() const = 0;
};

class ZarProtocol {
 public:
  struct Envelope {
    std::string header, trailer;
  };

  virtual ~ZarProtocol() = default;
  /// What the packets from `source` to `destination` begin and end with.
  virtual Envelope makeEnvelope(const std::string& source, const std::string& destination) const = 0;
  virtual std::unique_ptr<ZarPacketParser> createParser(std::function<void(ZarPacket&)> onPacket) const = 0;
};

/// Carries whole packets to one peer inside the messages of another protocol.
class ZarTunnel {
 public:
  virtual ~ZarTunnel() = default;
  /// False when the packet can't be taken. Otherwise `sent` is called once, also before this returns, and says whether
  /// the peer has got the packet.
  virtual bool send(std::string packet, std::function<void(bool success)> sent) = 0;
  /// Who is at its other end, as the carrying protocol knows them; empty when it doesn't.
  virtual std::string peerName() const { return {}; }
};
