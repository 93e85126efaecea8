// archive FOLDER: adds a backup of one item to the archive "notes.qmrf" in the folder, which is
// encrypted with the password in ARCHIVE_PASSWORD, and prints what each of its backups holds.

#include <libkiv_io/process.h>
#include <libvornik/archive.h>
#include <libvornik/encryption.h>
#include <libvornik/item_list.h>
#include <libvornik/local.h>
#include <libvornik/slice.h>
#include <libvornik/stream.h>

#include <cstdlib>
#include <iostream>
#include <string>

// The first failure is the one that counts.
int First(int result, int later) { return result < 0 ? result : later; }

int Unlock(archive* ar, const char* password) {
  archive_encr_set_engine(ar, get_openssl_engine());
  if (archive_encr_get_alg(ar) != AR_ENCR_NONE) {
    return archive_encr_use_passwd(ar, "owner", password, /*verify=*/true);
  }
  if (int result = archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM)) return result;
  return archive_encr_set_passwd(ar, "owner", password);
}

int Store(archive* ar, ar_name name, const std::string& text) {
  ar_item* item = nullptr;
  if (int result = archive_item_open(ar, name, 0, KIV_O_RDWR | KIV_O_CREAT | KIV_O_TRUNC, &item)) {
    return result;
  }
  ar_stream* stream = nullptr;
  int result = archive_item_get_write_stream(item, 0, &stream);
  if (result == 0) {
    result = archive_stream_write(stream, 0, text.data(), text.size(), 0);
    result = First(result, archive_stream_close(stream));
  }
  if (result == 0) result = archive_item_complete(item);
  return First(result, archive_item_close(item));
}

int BackUp(archive* ar) {
  const uint32_t earlier = archive_get_slice_cnt(ar);
  if (!archive_slice_unfinished(ar)) {  // else a crash has left one open, and we go on in it
    const uint8_t type = earlier == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL;
    if (int result = archive_slice_create(ar, type)) return result;
  }
  if (int result = Store(ar, "home/note", "note " + std::to_string(earlier + 1))) return result;
  if (int result = archive_slice_finish(ar)) return result;
  return archive_commit(ar);
}

int Print(archive* ar, const ar_item_info& info) {
  ar_item* item = archive_item_open_by_info(ar, &info);
  if (item == nullptr) return AR_ERR_TOO_MANY_FILES;
  std::string text(info.size, '\0');
  const int count = archive_item_read_simple(item, 0, 0, text.data(), text.size());
  if (count >= 0) std::cout << info.name << ": " << text << '\n';
  return First(count, archive_item_close(item));
}

int PrintSlice(archive* ar, uint32_t slice_id) {
  ar_item_list list;
  list.slice_id = slice_id;
  int more = ar_item_list_start(ar, &list);
  while (more > 0) {
    more = Print(ar, list.item);
    if (more == 0) more = ar_item_list_next(&list);
  }
  ar_item_list_release(&list);
  return more;
}

int Work(archive* ar, const char* password) {
  if (int result = Unlock(ar, password)) return result;
  if (int result = BackUp(ar)) return result;

  ar_slice_list slices;
  int more = ar_slice_list_start(ar, &slices);
  while (more > 0) {
    more = PrintSlice(ar, slices.slice.id);
    if (more == 0) more = ar_slice_list_next(&slices);
  }
  ar_slice_list_release(&slices);
  return more;
}

int Run(const char* folder, const char* password) {
  ar_io_dir* dir = nullptr;
  if (int failure = ar_io_open_local_dir(folder, nullptr, &dir, nullptr)) {
    return ar_kiv_error(-failure);
  }
  archive* ar = archive_alloc();
  int result = archive_open(ar, dir, "notes.qmrf", AR_MODE_APPEND | AR_OPEN_CREATE, nullptr);
  if (result == 0) {
    result = Work(ar, password);
    result = First(result, archive_close(ar, nullptr));
  }
  archive_free(ar);
  ar_io_dir_put(dir);
  return result;
}

int main(int argc, char** argv) {
  const char* password = std::getenv("ARCHIVE_PASSWORD");
  if (argc != 2 || password == nullptr) {
    std::cerr << "usage: ARCHIVE_PASSWORD=... archive FOLDER\n";
    return 2;
  }
  kiv_process process;
  if (kiv_process_start(process, "example") != 0) return 1;
  const int result = run_in(process, [&] { return Run(argv[1], password); });
  if (result != 0) std::cerr << ar_strerror(result) << '\n';
  return result == 0 ? 0 : 1;
}
