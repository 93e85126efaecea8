#include "libvornik/testing/faulty_dir.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

uint64_t LengthOf(std::span<const iovec> pieces) {
  uint64_t length = 0;
  for (const iovec& piece : pieces) length += piece.iov_len;
  return length;
}

std::vector<iovec> FirstBytes(std::span<const iovec> pieces, uint64_t count) {
  std::vector<iovec> first;
  for (size_t i = 0; i < pieces.size() && count != 0; ++i) {
    first.push_back({pieces[i].iov_base, std::min<size_t>(pieces[i].iov_len, count)});
    count -= first.back().iov_len;
  }
  return first;
}

// Fills a slot only where the inner handle has it.
template <class Slot, class Function>
void Wrap(Slot& slot, Function function) {
  if (slot != nullptr) slot = function;
}

}  // namespace

struct FaultyDir::Slots {
  struct File : ar_io_file {
    FaultyDir* owner;
    ar_io_file* inner;
    std::string name;
  };

  static FaultyDir& Of(ar_io_dir* dir) { return *static_cast<FaultyDir*>(dir->private_data); }
  static File& Of(ar_io_file* file) { return *static_cast<File*>(file); }

  // `carry_out` is told how many bytes it may move.
  static int Pass(FaultyDir& self, const Call& call, ar_error* error,
                  const std::function<int(uint32_t)>& carry_out) {
    self.calls.push_back(call);
    Fate fate = self.judge ? self.judge(call) : Fate();
    if (fate.held && kiv_co_io_wait_cancelable_wq(self.held_).failed()) {
      fate.error = KIV_ERR_CANCELED;
    }
    const auto length = static_cast<uint32_t>(call.length);
    const uint32_t count = std::min(length, fate.count.value_or(length));
    if (fate.error == KIV_ERR_OK) return carry_out(count);

    if (fate.carried_out || call.op == "close") carry_out(count);
    ar_error details{.code = -fate.error, .kind = AR_ERROR_KIND_KIV, .path = call.name};
    ar_error_test_and_set(error, &details);
    return -fate.error;
  }

  // A call whose arguments reach the inner slot as they are.
  template <class Slot, class... Arguments>
  static int PassDir(ar_io_dir* dir, const Call& call, ar_error* error, Slot slot,
                     Arguments... arguments) {
    ar_io_dir* inner = Of(dir).inner_;
    return Pass(Of(dir), call, error,
                [&](uint32_t) { return (inner->ops.*slot)(inner, arguments..., error); });
  }
  template <class Slot, class... Arguments>
  static int PassFile(ar_io_file* file, Call call, ar_error* error, Slot slot,
                      Arguments... arguments) {
    return Transfer(file, call, error, [&](ar_io_file* inner, uint32_t) {
      return (inner->ops.*slot)(inner, arguments..., error);
    });
  }
  static int Transfer(ar_io_file* file, Call call, ar_error* error,
                      const std::function<int(ar_io_file*, uint32_t)>& carry_out) {
    call.name = Of(file).name;
    return Pass(*Of(file).owner, call, error, [&](uint32_t count) {
      const int result = carry_out(Of(file).inner, count);
      if (call.op != "close") file->version = Of(file).inner->version;
      return result;
    });
  }

  static void WrapTransfers(ar_io_file_ops& ops) {
    Wrap(ops.pread, [](ar_io_file* file, void* to, uint32_t length, uint64_t at, ar_error* error) {
      return Transfer(file, {"read", "", at, length}, error, [&](ar_io_file* inner, uint32_t n) {
        return inner->ops.pread(inner, to, n, at, error);
      });
    });
    Wrap(ops.pwrite, [](ar_io_file* file, uint8_t write_class, const void* from, uint32_t length,
                        uint64_t at, ar_error* error) {
      return Transfer(file, {"write", "", at, length}, error, [&](ar_io_file* inner, uint32_t n) {
        return inner->ops.pwrite(inner, write_class, from, n, at, error);
      });
    });
    Wrap(ops.preadv, [](ar_io_file* file, std::span<const iovec> to, uint64_t at, ar_error* error) {
      const Call call = {"read", "", at, LengthOf(to)};
      return Transfer(file, call, error, [&](ar_io_file* inner, uint32_t n) {
        return inner->ops.preadv(inner, FirstBytes(to, n), at, error);
      });
    });
    Wrap(ops.pwritev, [](ar_io_file* file, uint8_t write_class, std::span<const iovec> from,
                         uint64_t at, ar_error* error) {
      const Call call = {"write", "", at, LengthOf(from)};
      return Transfer(file, call, error, [&](ar_io_file* inner, uint32_t n) {
        return inner->ops.pwritev(inner, write_class, FirstBytes(from, n), at, error);
      });
    });
  }

  static void WrapFile(ar_io_file_ops& ops) {
    using Ops = ar_io_file_ops;
    WrapTransfers(ops);
    Wrap(ops.get_file_size, [](ar_io_file* file, uint64_t* size, ar_error* error) {
      return PassFile(file, {"size"}, error, &Ops::get_file_size, size);
    });
    Wrap(ops.get_max_size,
         [](ar_io_file* file) { return Of(file).inner->ops.get_max_size(Of(file).inner); });
    Wrap(ops.sync, [](ar_io_file* file, uint32_t flags, ar_error* error) {
      return PassFile(file, {"sync"}, error, &Ops::sync, flags);
    });
    Wrap(ops.trunc, [](ar_io_file* file, uint64_t size, ar_error* error) {
      return PassFile(file, {"trunc", "", size}, error, &Ops::trunc, size);
    });
    Wrap(ops.punch_holes, [](ar_io_file* file, std::span<const ar_io_range> all, ar_error* error) {
      const ar_io_range first = all.empty() ? ar_io_range{} : all[0];
      return PassFile(file, {"punch", "", first.offset, first.length}, error, &Ops::punch_holes,
                      all);
    });
    Wrap(ops.stat, [](ar_io_file* file, kiv_stat* status, ar_error* error) {
      return PassFile(file, {"stat"}, error, &Ops::stat, status);
    });
    Wrap(ops.set_access, [](ar_io_file* file, ar_io_file* model, ar_error* error) {
      ar_io_file* inner = model != nullptr ? Of(model).inner : nullptr;
      return PassFile(file, {"set_access"}, error, &Ops::set_access, inner);
    });
    Wrap(ops.lock, [](ar_io_file* file, ar_lock_kind kind, ar_error* error) {
      return PassFile(file, {"lock"}, error, &Ops::lock, kind);
    });
    Wrap(ops.set_log_tag, [](ar_io_file* file, const char* format, va_list arguments) {
      Of(file).inner->ops.set_log_tag(Of(file).inner, format, arguments);
    });
    ops.close = [](ar_io_file* file, ar_error* error) {
      const int result = PassFile(file, {"close"}, error, &Ops::close);
      --Of(file).owner->open_files_;
      delete &Of(file);
      return result;
    };
  }

  static int Open(ar_io_dir* dir, const std::string& name, uint32_t flags, ar_io_file** file,
                  ar_error* error) {
    ar_io_file* inner = nullptr;
    const int result =
        PassDir(dir, {"open", name, flags}, error, &ar_io_dir_ops::open_file, name, flags, &inner);
    if (result < 0) {
      if (inner != nullptr) inner->ops.close(inner, nullptr);
      return result;
    }
    *file = new File{{inner->process, inner->path, inner->ops}, &Of(dir), inner, name};
    if (!Of(dir).vectored) (*file)->ops.preadv = nullptr, (*file)->ops.pwritev = nullptr;
    WrapFile((*file)->ops);
    ++Of(dir).open_files_;
    return result;
  }

  static void WrapDir(ar_io_dir_ops& ops) {
    using Ops = ar_io_dir_ops;
    using Name = const std::string&;
    Wrap(ops.find_first, [](ar_io_dir* dir, uint32_t flags, kiv_dirent** entry, ar_error* error) {
      return PassDir(dir, {"list"}, error, &Ops::find_first, flags, entry);
    });
    Wrap(ops.find_next, [](ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
      return Of(dir).inner_->ops.find_next(Of(dir).inner_, entry, error);
    });
    Wrap(ops.find_close, [](ar_io_dir* dir, kiv_dirent* entry) {
      Of(dir).inner_->ops.find_close(Of(dir).inner_, entry);
    });
    Wrap(ops.open_dir, [](ar_io_dir* dir, Name name, ar_io_dir** opened, ar_error* error) {
      return Of(dir).inner_->ops.open_dir(Of(dir).inner_, name, opened, error);
    });
    Wrap(ops.rename_file, [](ar_io_dir* dir, Name from, Name to, ar_error* error) {
      return PassDir(dir, {"rename", from}, error, &Ops::rename_file, from, to);
    });
    Wrap(ops.unlink_file, [](ar_io_dir* dir, Name name, ar_error* error) {
      return PassDir(dir, {"unlink", name}, error, &Ops::unlink_file, name);
    });
    Wrap(ops.unlink_commit, [](ar_io_dir* dir, ar_error* error) {
      return PassDir(dir, {"unlink_commit"}, error, &Ops::unlink_commit);
    });
    Wrap(ops.stat, [](ar_io_dir* dir, Name name, uint32_t flags, kiv_stat* to, ar_error* error) {
      return PassDir(dir, {"stat", name}, error, &Ops::stat, name, flags, to);
    });
    Wrap(ops.mkdir, [](ar_io_dir* dir, Name name, ar_error* error) {
      return PassDir(dir, {"mkdir", name}, error, &Ops::mkdir, name);
    });
    Wrap(ops.rmdir, [](ar_io_dir* dir, Name name, uint32_t recursive, ar_error* error) {
      return PassDir(dir, {"rmdir", name}, error, &Ops::rmdir, name, recursive);
    });
    Wrap(ops.sync, [](ar_io_dir* dir, ar_error* error) {
      return PassDir(dir, {"sync_dir"}, error, &Ops::sync);
    });
    ops.open_file = Open;
    ops.close = [](ar_io_dir* dir) {
      ar_io_dir_destroy(dir);
      return 0;
    };
  }
};

FaultyDir::FaultyDir(ar_io_dir* inner)
    : inner_(ar_io_dir_get(inner)), handle_(ar_io_dir_create(inner->path)) {
  handle_->private_data = this;
  handle_->features = inner->features;
  handle_->ops = inner->ops;
  handle_->storage = inner->storage;
  Slots::WrapDir(handle_->ops);
}

FaultyDir::~FaultyDir() {
  EXPECT_EQ(open_files_, 0);
  EXPECT_EQ(handle_->refcount, 1u);
  ar_io_dir_put(handle_);
  ar_io_dir_put(inner_);
}

void FaultyDir::Nth(const std::string& op, int nth, const Fate& fate) {
  judge = [=](const Call& call) mutable { return call.op == op && --nth == 0 ? fate : Fate(); };
}

void FaultyDir::Every(const std::string& op, const Fate& fate) {
  judge = [=](const Call& call) { return call.op == op ? fate : Fate(); };
}

std::vector<std::string> FaultyDir::Trace(const std::set<std::string>& ops) const {
  std::vector<std::string> trace;
  for (const Call& call : calls) {
    if (ops.contains(call.op))
      trace.push_back(call.name.empty() ? call.op : call.op + ' ' + call.name);
  }
  return trace;
}
