#include "liborvel_client/records/file_record.h"

#include <utility>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"

namespace {

unsigned files_made = 0;

}  // namespace

orvel_file::orvel_file(orvel_client& its_client, v1_file_name its_name, std::string url,
                       bool for_writing)
    : client(its_client),
      name(std::move(its_name)),
      path(std::move(url)),
      writable(for_writing),
      log_tag(kiv_format("cl#%u.f#%u", client.session.did, ++files_made)) {
  lock.level = lock.wanted_level = writable ? kOrvelLockWrite : kOrvelLockRead;
  ++client.open_files;
  kiv_co_log(KIV_LOG_DEBUG, "%s: orvel_file is %p", tag(), this);
}

orvel_file::~orvel_file() { --client.open_files; }

orvel_file* orvel_file_init_io(std::unique_ptr<orvel_file> file) {
  file->append_offset = file->info.size;
  if (file->writable) file->appender = std::make_unique<v1_appender>(*file);
  return file.release();
}
