// What the three ways out have in common.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/file.h"
#include "libkiv_stats/prometheus.h"

namespace kiv::stats {

// For one scrape or push.
inline constexpr uint32_t kExchangeTimeoutMs = 10'000;

struct TextQueue : bufqueue {
  TextQueue() { chunk_size = 16 * 1024; }
};

// Makes `body` the coroutine of a stopped exporter. It is to return once its context is cancelled.
void launch(kiv_prometheus& exporter, const char* name, std::function<void()> body);

// Empties the queue into a file at `offset`, which moves on.
kiv_sys_result write_out(bufqueue& text, kiv_co_file& file, uint64_t& offset);

// Sends an HTTP message: `first_lines`, the header lines that describe the registry's text, and it.
kiv_sys_result send_text(kiv_co_file& socket, const std::string& first_lines,
                         kiv_stats_registry& registry);

}  // namespace kiv::stats
