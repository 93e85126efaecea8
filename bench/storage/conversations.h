#pragma once

#include <cstdint>

#include "bench/storage/link.h"
#include "bench/storage/stored_file.h"

// What the peer can speak. Each function serves a link until the client hangs up. It knows only
// what the benchmark needs: opening, writing, syncing, reading and closing the one file.

// One upload or download. `start` is the request's first eight bytes.
void ServeHttp(Link& link, StoredFile& file, uint64_t start);

// The storage protocol from behind the function id of its handshake, which settles the version.
constexpr uint64_t kHandshake = 0x848129f9e6d41225;
void ServeStorage(Link& link, StoredFile& file);

// Version 2, from its first frame.
constexpr uint32_t kLargestPayload = (4 << 20) + 1024;
void ServeFrames(Link& link, StoredFile& file);
