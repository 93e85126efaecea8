#pragma once

// Chunks in memory: a sink and a source for tests and fuzzers.

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/memory_file.h"

// The type and the payload.
using Chunk = std::pair<int, std::string>;

class ChunkRecorder final : public file_backup_sink {
 public:
  enum class Fault { kOpen, kNoBuffer, kCommit };

  std::unique_ptr<file_backup_stream> OpenChunk(chunk_type type) override {
    const bool faulty = static_cast<int>(type) == FaultyType;
    if (faulty && Failure == Fault::kOpen) {
      last_error = FileError(LINE_TAG, kFileNetworkError);
      return nullptr;
    }
    Chunks.emplace_back(static_cast<int>(type), "");
    return std::make_unique<Stream>(Chunks.back().second, faulty ? &Failure : nullptr);
  }

  std::vector<Chunk> Chunks;
  // The chunk of this type fails in this way; a network error is its reason, where it gives one.
  int FaultyType = 0;
  Fault Failure = Fault::kOpen;

 private:
  // With an offset, as a sink has that puts a header of its own in front.
  struct Buffer : backup_buffer {
    explicit Buffer(size_t size) : Memory(size + 3, '?') {
      Base = Memory.data();
      Length = size;
      Offset = 3;
    }

    std::string Memory;
  };

  class Stream final : public file_backup_stream {
   public:
    Stream(std::string& payload, const Fault* fault) : payload_(payload), fault_(fault) {}

    std::unique_ptr<backup_buffer> RequestBuffer(size_t size) override {
      return fault_ && *fault_ == Fault::kNoBuffer ? nullptr : std::make_unique<Buffer>(size);
    }

    void CommitBuffer(std::unique_ptr<backup_buffer> buffer) override {
      if (fault_) last_error = FileError(LINE_TAG, kFileNetworkError);
      payload_.append(buffer->Base + buffer->Offset, buffer->Length);
    }

   private:
    std::string& payload_;
    const Fault* const fault_;
  };
};

class ChunkPlayer final : public restore_chunk_source {
 public:
  // Stands for a source that has failed.
  static constexpr int kBroken = -1;

  explicit ChunkPlayer(std::vector<Chunk> chunks) : chunks_(std::move(chunks)) {}

  std::unique_ptr<i_file> FetchChunk(chunk_type& type) override {
    if (next_ == chunks_.size()) return nullptr;
    const auto& [number, payload] = chunks_[next_++];
    type = static_cast<chunk_type>(number);
    auto chunk = CreateMemoryFile();
    chunk->Write(payload.data(), payload.size());
    chunk->Rewind();
    if (number == kBroken) chunk->last_error = FileError(LINE_TAG, kFileNetworkError);
    return chunk;
  }

 private:
  const std::vector<Chunk> chunks_;
  size_t next_ = 0;
};
