// storage_client HOST:PORT CERTIFICATE AUTHORITIES: stores a file in the account that the
// certificate (a PEM file with its key) stands for, reads it back, and lists its directory.

#include <libkiv_io/context.h>
#include <libkiv_io/process.h>
#include <liborvel_client/auth.h>
#include <liborvel_client/client.h>
#include <liborvel_client/dirlist.h>
#include <liborvel_client/file.h>

#include <iostream>
#include <string>

constexpr char kPath[] = "/1/greeting";

int Store(orvel_client* client, std::string text) {
  orvel_file* file = nullptr;
  const int mode = kOrvelOpenWrite | kOrvelOpenCreate | kOrvelOpenTruncate;
  if (int result = orvel_file_open(client, &file, kPath, mode)) return result;

  const iovec piece = {text.data(), text.size()};
  int result = orvel_file_append(file, &piece, 1);
  if (result >= 0) result = orvel_file_sync(file, 0);
  const int closed = orvel_file_close(file);
  return result < 0 ? result : closed;
}

int Print(orvel_client* client) {
  orvel_file* file = nullptr;
  if (int result = orvel_file_open(client, &file, kPath, kOrvelOpenRead)) return result;

  char buffer[100];
  const int count = orvel_file_pread(file, 0, sizeof buffer, buffer);
  if (count >= 0) std::cout << std::string_view(buffer, count) << '\n';
  const int closed = orvel_file_close(file);
  return count < 0 ? count : closed;
}

int List(orvel_client* client) {
  orvel_dirlist list;
  int more = orvel_dirlist_start(client, "/1", kOrvelDirlistWithInfo, &list);
  for (; more > 0; more = orvel_dirlist_next(&list)) {
    if (list.info.deleted) continue;
    std::cout << list.name << ": " << list.info.size << " bytes\n";
  }
  orvel_dirlist_release(&list);
  return more;
}

int Run(const char* host, const char* certificate, const char* authorities) {
  orvel_client* client = orvel_client_alloc();
  orvel_client_set_host(client, host);
  orvel_client_set_ca_file(client, authorities);
  orvel_client_set_ident(client, "example", 1, 0, 0);
  int result = orvel_client_load_auth_from_pem_file(client, certificate);
  {
    const kiv_co_ctx_scope scope;
    kiv_co_ctx_set_timeout_(90'000);
    if (result == 0) result = Store(client, "Hello, storage.");
    if (result == 0) result = Print(client);
    if (result == 0) result = List(client);
  }
  orvel_client_put(client);
  return result;
}

int main(int argc, char** argv) {
  if (argc != 4) {
    std::cerr << "usage: storage_client HOST:PORT CERTIFICATE AUTHORITIES\n";
    return 2;
  }
  kiv_process process;
  if (kiv_process_start(process, "example") != 0) return 1;
  const int result = run_in(process, [&] { return Run(argv[1], argv[2], argv[3]); });
  if (result != 0) std::cerr << kiv_strerror(result) << '\n';
  return result == 0 ? 0 : 1;
}
