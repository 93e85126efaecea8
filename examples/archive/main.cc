// archive backup|restore|list|verify|prune FOLDER STORE [CERTIFICATE AUTHORITIES]
//
// Keeps backups of FOLDER in an archive, encrypted with the password in ARCHIVE_PASSWORD. STORE is
// a folder outside of it or, with a certificate and a file of authorities, the HOST:PORT of the
// storage service. "restore" makes FOLDER anew, as the last backup has it or, with its number in
// ARCHIVE_BACKUP, one of those that "list" shows; "verify" tells whether all of them can be read;
// "prune" keeps ten, and "prune-to-last" one, for when they need more room than there is.
//
// Computers and folders that share a STORE each need an archive of their own: name it in
// ARCHIVE_NAME, which is "files" by default. A backup that seems to be of a wrong folder stores
// nothing; "backup-anyway" does.

#include <libkiv_io/process.h>

#include <cstdlib>
#include <iostream>

#include "jobs.h"

bool all_well = true;

int Skip(const std::string& path, kiv_sys_result failure) {
  std::cerr << path << ": " << failure.text() << '\n';
  all_well = false;
  return 0;
}

namespace {

int Work(archive* ar, const std::string& what, const std::string& folder) {
  if (what == "backup") return BackUp(ar, folder, /*anyway=*/false);
  if (what == "backup-anyway") return BackUp(ar, folder, /*anyway=*/true);
  if (what == "restore") return Restore(ar, folder, std::getenv("ARCHIVE_BACKUP"));
  if (what == "list") return ListBackups(ar);
  if (what == "verify") return Verify(ar);
  if (what == "prune") return Prune(ar, 10);
  return what == "prune-to-last" ? Prune(ar, 1) : AR_ERR_INVALID_PARAMS;
}

int Run(const std::string& what, char** arguments, const char* password, ar_error* error) {
  ar_io_dir* dir = nullptr;
  if (int result = OpenStore(arguments + 1, &dir, error)) return result;
  archive* ar = archive_alloc();
  int result = OpenArchive(ar, dir, what, error);
  if (result == 0) {
    result = Unlock(ar, password);
    if (result == 0) result = Work(ar, what, arguments[0]);
    result = First(result, archive_close(ar, error));
  }
  archive_free(ar);
  ar_io_dir_put(dir);
  return result;
}

}  // namespace

int main(int argc, char** argv) {
  const char* password = std::getenv("ARCHIVE_PASSWORD");
  if ((argc != 4 && argc != 6) || password == nullptr) {
    std::cerr << "usage: ARCHIVE_PASSWORD=... [ARCHIVE_NAME=...] [ARCHIVE_BACKUP=...] archive "
                 "backup|backup-anyway|restore|list|verify|prune|prune-to-last FOLDER STORE "
                 "[CERTIFICATE AUTHORITIES]\n";
    return 2;
  }
  kiv_process process;
  if (kiv_process_start(process, "example") != 0) return 1;
  ar_error error;
  const auto run = [&] { return Run(argv[1], argv + 2, password, &error); };
  int result = run_in(process, run);
  if (result == AR_ERR_NO_SPACE) {  // The close has given back what was unused: it may be enough.
    ar_error_init(&error);
    result = run_in(process, run);
  }
  if (result == AR_ERR_NO_SPACE) error.message += ". Make room, or run \"prune-to-last\"";
  if (result == AR_ERR_PASSWORD_REQUIRED) error.message = "ARCHIVE_PASSWORD is wrong";
  if (result < 0) {
    std::cerr << argv[3] << ": " << ar_strerror(result) << ' ' << error.path << ' ' << error.message
              << '\n';
  }
  return result == 0 && all_well ? 0 : 1;
}
