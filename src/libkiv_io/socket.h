// TCP sockets as coroutine files. They send without delay, never read ahead and raise no SIGPIPE.
// All waits here are cancellable; the out-parameter is set only on success.
#pragma once

#include "libkiv_io/file.h"
#include "libkiv_io/netaddr.h"
#include "platform/export.h"

TRELVIK_EXPORT kiv_sys_result kiv_co_connect(const kiv_netaddr& address, kiv_co_file_ptr& socket);

// Port 0 lets the host choose; `kiv_sock_getsockname` then tells which. Event loop only.
TRELVIK_EXPORT kiv_sys_result kiv_co_listen(const kiv_netaddr& address, kiv_co_file_ptr& listener);
TRELVIK_EXPORT kiv_sys_result kiv_co_accept(kiv_co_file& listener, kiv_co_file_ptr& socket);

// The local address of a socket's descriptor.
TRELVIK_EXPORT kiv_sys_result kiv_sock_getsockname(int descriptor, kiv_netaddr& address);

enum class kiv_shutdown { read, write, both };
TRELVIK_EXPORT kiv_sys_result kiv_sock_shutdown(int descriptor, kiv_shutdown direction);
