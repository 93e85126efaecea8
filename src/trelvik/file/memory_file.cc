#include "trelvik/file/memory_file.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>

#include "trelvik/core/secret.h"

namespace {

// Stops at the ends of the range, so that no seek overflows back into the content.
int64_t Add(int64_t position, int64_t delta) {
  int64_t sum = 0;
  if (!__builtin_add_overflow(position, delta, &sum)) return sum;
  return delta > 0 ? INT64_MAX : INT64_MIN;
}

// It may hold a private key, so it leaves none of its bytes behind.
class MemoryFileImpl final : public Common::MemoryFile {
 public:
  ~MemoryFileImpl() override { Common::Wipe(data_); }

  const void* GetData() const override { return data_.empty() ? nullptr : data_.data(); }
  int64_t Size() override { return std::ssize(data_); }

  int64_t Seek(int64_t position) override { return position_ = position; }
  int64_t SeekRel(int64_t delta) override { return Seek(Add(position_, delta)); }
  int64_t SeekEnd(int64_t delta) override { return Seek(Add(Size(), delta)); }

  void Read(void* buffer, size_t size, size_t& done) override {
    done = 0;
    if (size == 0 || HasError() || position_ < 0 || position_ >= Size()) return;
    done = data_.copy(static_cast<char*>(buffer), size, position_);
    position_ += static_cast<int64_t>(done);
  }

  void Write(const void* buffer, size_t size, size_t& done) override {
    done = 0;
    if (size == 0 || HasError() || position_ < 0 || position_ >= kMaxSize) return;
    const size_t count = std::min<size_t>(size, kMaxSize - position_);
    const int64_t end = position_ + static_cast<int64_t>(count);
    if (end > Size() && !Resize(LINE_TAG, end)) return;
    std::memcpy(data_.data() + position_, buffer, count);
    position_ = end;
    done = count;
  }

  void Truncate(int64_t size) override {
    if (HasError()) return;
    if (size < 0 || size > kMaxSize) {
      last_error = FileError(LINE_TAG, kFileWriteError);
      return;
    }
    Resize(LINE_TAG, size);
  }

 private:
  bool Resize(const Common::LineTag& tag, int64_t size) try {
    if (static_cast<size_t>(size) > data_.capacity()) {
      std::string larger;
      larger.reserve(std::max<size_t>(size, 2 * data_.capacity()));
      larger.append(data_);
      data_.swap(larger);
      Common::Wipe(larger);
    }
    data_.resize(size);
    return true;
  } catch (const std::bad_alloc&) {
    last_error = FileError(tag, kFileOutOfMemory);
    return false;
  }

  std::string data_;
  int64_t position_ = 0;
};

}  // namespace

std::unique_ptr<Common::MemoryFile> CreateMemoryFile() {
  return std::make_unique<MemoryFileImpl>();
}
