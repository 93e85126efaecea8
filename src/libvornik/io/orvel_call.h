// What the directories and files of the storage-service back end share.
#pragma once

#include <cstdint>
#include <string>

#include "libkiv_io/context.h"
#include "liborvel_client/file_info.h"
#include "libvornik/orvel.h"

// The defaults of the process.
extern ar_io_orvel_timeouts orvel_timeout;

// Puts the coroutine under an operation's deadline, and a file's log tag, until the scope ends.
class orvel_call_scope {
 public:
  orvel_call_scope(const ar_io_orvel_timeouts& timeouts, ar_io_orvel_operation operation,
                   const char* log_tag = nullptr);

 private:
  kiv_co_ctx_scope scope_;
};

// Returns `result`, after recording it if it is the first failure.
int ar_orvel_error(int result, const std::string& path, const char* operation, ar_error* error);

kiv_stat orvel_info_to_stat(const orvel_file_info& info);

// `ar_io_open_orvel_file_cl` with the given time-outs.
int orvel_open_file(orvel_client* client, const std::string& path, uint32_t flags,
                    const ar_io_orvel_timeouts& timeouts, ar_io_file** file, ar_error* error);
