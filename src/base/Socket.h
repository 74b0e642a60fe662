#pragma once

#include "Tuple.h"

namespace resip {

/// A socket to send from or to bind to `address`: non-blocking, closed on exec, IPv6 alone where
/// the address is IPv6; datagrams for UDP, else a stream. -1 on failure (errno).
int createSocketFor(const Tuple& address);

/// Has both ends of a TCP connection, from its start on, send packets that pass everywhere. On some
/// lines larger ones vanish without a word, with IPv6 above all: connections stand there, and the
/// first certificate or photo never arrives. `createSocketFor` has done it.
void setSmallSegments(int fd);

/// False on failure (errno), as when `fd` is no descriptor.
bool setNonBlocking(int fd);

/// 0, or -1 on failure. The descriptor is free either way.
int closeSocket(int fd);

/// Ask for a buffer of at least `bytes`. They give back what the system granted, or -1 on failure.
int setReceiveBuffer(int fd, int bytes);
int setSendBuffer(int fd, int bytes);

/// For how many milliseconds at least that had waited which was read last. Of datagrams it is known
/// from the second call on.
std::uint64_t waitedMs(int fd);

/// Marks what the socket sends with a DSCP value, 0 to 63 (RFC 2474). False on failure (errno).
bool setDscp(int fd, int dscp);

}  // namespace resip
