// For the test: adds a full slice such as archive_bench would not write. It may be left open, as by
// a crash after one of the library's own commits, and its names may lead anywhere.
//
//     archive_forger FOLDER open|finished [file|folder|link PATH CONTENT]...

#include <string_view>
#include <vector>

#include "host.h"
#include "libvornik/item.h"
#include "libvornik/slice.h"
#include "libvornik/stream.h"
#include "session.h"
#include "work.h"

namespace {

void Forged(int result) { Check(result, "forge", "a slice"); }

void AddEntry(archive* ar, std::string_view kind, std::string_view path, std::string_view content) {
  const uint32_t type = kind == "folder" ? S_IFDIR : kind == "link" ? S_IFLNK : S_IFREG;
  const Entry entry{.Path = std::string(path), .Mode = type | S_IRWXU};
  ar_item* item = nullptr;
  ar_stream* stream = nullptr;
  Forged(archive_item_add(ar, ItemName(entry), 0, &item));
  Forged(archive_item_set_user_value(item, UserValue(entry)));
  Forged(archive_item_get_write_stream(item, 0, &stream));
  Forged(archive_stream_write(stream, 0, content.data(), content.size(), 0));
  Forged(archive_stream_close(stream));
  Forged(archive_item_complete(item));
  Forged(archive_item_close(item));
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string_view> words(argv, argv + argc);
  if (words.size() < 3 || words.size() % 3 != 0) return 2;
  kiv_process process;
  Forged(kiv_process_start(process, "archive_forger"));
  const Session session(process, argv[1], AR_MODE_APPEND | AR_OPEN_CREATE);
  run_in(process, [&, ar = session.Archive()] {
    Forged(archive_slice_create(ar, AR_SLICE_FULL));
    for (std::size_t i = 3; i < words.size(); i += 3) {
      AddEntry(ar, words[i], words[i + 1], words[i + 2]);
    }
    if (words[2] == "finished") Forged(archive_slice_finish(ar));
  });
}
