// Random histories of an archive against the model. TRELVIK_SEED chooses the first seed and
// TRELVIK_RUNS how many follow; a failure prints the steps that led to it.

#include "libvornik/archive/testing/model.h"

#include <cstdlib>
#include <iostream>
#include <list>
#include <sstream>

#include "libvornik/archive/testing/validate.h"
#include "libvornik/testing/content.h"

namespace ArchiveModel {
namespace {

bool Failed() { return testing::Test::HasFailure(); }

struct Dice {
  uint64_t Below(uint64_t count) { return kiv_rand_range(generator, 0, count - 1); }
  bool OneIn(uint64_t count) { return Below(count) == 0; }
  template <class Container>
  auto Any(Container& container) {
    return std::next(std::begin(container), Below(std::size(container)));
  }

  kiv_rng generator;
};

// What all writers share.
struct World {
  bool Writing() const { return !slices.empty() && slices.back().record.unfinished; }
  uint32_t OpenId() const { return Writing() ? slices.back().record.id : 0; }
  Picture& Shown() { return slices.back().shown; }
  // The full slice of the newest chain, unless it was removed.
  const Slice* Base() const {
    for (const Slice& slice : slices) {
      if (slice.record.id == slices.back().record.base_id) return &slice;
    }
    return nullptr;
  }
  // A version of the open slice with the same content, which the archive shows under `name`.
  VersionPtr Copy(const std::string& name, const Version& old) const {
    const auto copy = std::make_shared<Version>(old);
    copy->slice_id = OpenId();
    copy->data_id = InfoOf(ar, name).data_id;
    return copy;
  }

  template <class... Words>
  void Note(const Words&... words) {
    ((steps << words << ' '), ...) << '\n';
  }

  TestArchive ar;
  std::vector<Slice> slices;  // Those that are not removed.
  NotaryRoots roots;
  std::vector<Hash> unwitnessed;
  uint64_t clock = 0;
  std::ostringstream steps;
};

// Works on a few names of its own, so that several can work at once. Its items and streams stay
// open over other steps, commits and the ends of slices.
class Writer {
 public:
  Writer(World& world, std::vector<std::string> names, uint64_t seed)
      : world_(world), dice_{{seed}}, names_(std::move(names)) {}

  void Step() {
    using Action = void (Writer::*)();
    static constexpr std::pair<int, Action> kActions[] = {
        {10, &Writer::Edit},      {4, &Writer::Open},   {2, &Writer::Query},
        {14, &Writer::UseItem},   {5, &Writer::Link},   {4, &Writer::Rename},
        {16, &Writer::UseStream}, {3, &Writer::Delete}, {2, &Writer::CheckNames},
        {1, &Writer::CloseAll}};
    int total = 0;
    for (const auto& entry : kActions) total += entry.first;
    int draw = static_cast<int>(dice_.Below(total));
    for (const auto& [weight, action] : kActions) {
      if ((draw -= weight) < 0) return (this->*action)();
    }
  }

  // Little happens to linked names in each slice, so that they drift apart under one data id.
  void Nudge() {
    if (dice_.OneIn(8)) return Delete();
    if (!dice_.OneIn(3)) return dice_.OneIn(2) ? Link() : Rename();
    const auto item = Opened();
    if (item == items_.end()) return;
    if (GetStream(*item, true)) {
      const auto stream = std::prev(streams_.end());
      dice_.OneIn(2) ? Truncate(*stream, 0) : Change(*stream);
      Close(stream);
    }
    Complete(*item);
    Close(item);
  }

  void CloseAll() {
    while (!streams_.empty()) Close(streams_.begin());
    while (!items_.empty()) Close(items_.begin());
  }

  // Without a commit or a listing, so it sees what is still buffered.
  void CheckNames() {
    for (const std::string& name : names_) {
      ar_item_info info;
      const VersionPtr version = Find(world_.Shown(), name);
      ASSERT_EQ(archive_item_query_info(ar(), name, AR_LATEST_SLICE, &info), version ? 1 : 0)
          << name;
      if (version) ExpectVersion(ar(), info, *version, world_.roots);
    }
  }

 private:
  struct Item {
    ar_item* handle;
    VersionPtr version;
    std::string label;
  };
  struct Stream {
    ar_stream* handle;
    VersionPtr version;
    std::string label;
    uint8_t id;
    bool writes;
  };
  using ItemRef = std::list<Item>::iterator;
  using StreamRef = std::list<Stream>::iterator;

  archive* ar() const { return world_.ar; }
  bool IsCurrent(const VersionPtr& version) const {
    return version && version->slice_id == world_.OpenId();
  }
  bool HasWriteStream(const VersionPtr& version) const {
    return std::any_of(streams_.begin(), streams_.end(), [&](const Stream& stream) {
      return stream.version == version && stream.writes;
    });
  }
  int Refusal(const VersionPtr& version) const {
    return IsCurrent(version) ? 0 : AR_ERR_NOT_CURRENT_SLICE;
  }
  // A version without streams stands for an item that has lost its last name.
  static bool IsGone(const VersionPtr& version) { return version->streams.empty(); }
  void Unname(const std::string& name) {
    const VersionPtr version = Find(world_.Shown(), name);
    world_.Shown().erase(name);
    if (IsCurrent(version) && NamesOf(world_.Shown(), version) == 0) version->streams.clear();
  }

  // Sizes on both sides of every limit, and few enough contents for some to come twice.
  uint32_t Length() {
    constexpr uint32_t kLengths[] = {1, 10, 4096, 20'000, 65'535, 65'536, 100'000, 100'000};
    if (dice_.OneIn(40)) return 600'000;
    return dice_.OneIn(3) ? dice_.Below(30'000) : *dice_.Any(kLengths);
  }
  uint64_t Offset(uint64_t size) {
    if (dice_.OneIn(3)) return 0;
    if (size < 400'000 && dice_.OneIn(3)) return size + (dice_.OneIn(3) ? Length() : 0);
    return dice_.Below(std::min<uint64_t>(size, 400'000) + 1);
  }

  // The version of the open slice that `name` has got, as the bearer of `old`'s content.
  VersionPtr Adopted(const std::string& name, const VersionPtr& old) {
    if (IsCurrent(old)) return old;
    const uint64_t data_id = InfoOf(ar(), name).data_id;
    for (const std::string& other : names_) {
      const VersionPtr fellow = Find(world_.Shown(), other);
      if (!IsCurrent(fellow)) continue;
      if (fellow->data_id == data_id) {
        EXPECT_TRUE(fellow->streams == old->streams && fellow->user_value == old->user_value)
            << name << " has joined " << other << ", which reads something else";
        return fellow;
      }
      EXPECT_FALSE(fellow->data_id == old->data_id && fellow->last_edit == old->last_edit)
          << name << " has not joined " << other;
    }
    return world_.Copy(name, *old);
  }

  void Open() {
    const std::string& name = *dice_.Any(names_);
    const VersionPtr old = Find(world_.Shown(), name);
    const uint8_t type = old ? old->type : dice_.Below(256);
    const uint32_t mode = KIV_O_RDWR | (dice_.OneIn(12) ? 0 : KIV_O_CREAT) |
                          (dice_.OneIn(4) ? KIV_O_TRUNC : 0) | (dice_.OneIn(20) ? KIV_O_EXCL : 0);
    const std::string label = name + '#' + std::to_string(++world_.clock);
    world_.Note("open", label, mode & KIV_O_TRUNC ? "truncating" : "");
    int expected = 0;
    if (old && (mode & KIV_O_EXCL)) expected = AR_ERR_EXISTS;
    if (!old && !(mode & KIV_O_CREAT)) expected = AR_ERR_NOT_FOUND;
    ar_item* item = nullptr;
    EXPECT_EQ(archive_item_open(ar(), name, type, mode, &item), expected);
    if (item == nullptr) return world_.Note("  refused");
    const VersionPtr version =
        Adopted(name, old ? old : std::make_shared<Version>(Version{0, type}));
    version->completed = false;
    version->hash.clear();
    if (mode & KIV_O_TRUNC) Changed(*version, 0).clear();
    world_.Shown()[name] = version;
    items_.push_back({item, version, label});
  }

  void Query() {
    const std::string& name = *dice_.Any(names_);
    const Slice& slice = *dice_.Any(world_.slices);
    const VersionPtr version = Find(slice.shown, name);
    const std::string label = name + '#' + std::to_string(++world_.clock);
    world_.Note("query", label, "in", slice.record.id);
    ar_item* item = nullptr;
    EXPECT_EQ(archive_item_query(ar(), name, slice.record.id, &item),
              version ? 1 : AR_ERR_NOT_FOUND);
    if (item != nullptr) items_.push_back({item, version, label});
  }

  ItemRef Opened() {
    const std::size_t open_before = items_.size();
    Open();
    return std::next(items_.begin(), open_before);
  }

  // The usual way of a backup, from the open to the close.
  void Edit() {
    const auto item = Opened();
    if (item == items_.end()) return;
    if (!dice_.OneIn(6) && GetStream(*item, true)) {
      const auto stream = std::prev(streams_.end());
      for (int left = dice_.Below(4); left >= 0; --left) Change(*stream);
      if (dice_.OneIn(5)) ShrinkAndGrow(*stream);
      Close(stream);
    }
    if (dice_.OneIn(6)) SetUserValue(*item);
    if (dice_.OneIn(8)) DeleteStream(*item);
    if (dice_.OneIn(10)) return Undo(item);
    if (!dice_.OneIn(8)) Complete(*item);
    if (dice_.OneIn(3)) Notarise(*item);
    Close(item);
  }

  void UseItem() {
    if (items_.empty()) return;
    const auto item = dice_.Any(items_);
    const uint64_t draw = dice_.Below(16);
    if (draw < 4) return Close(item);
    if (IsGone(item->version)) {
      ar_stream* stream = nullptr;
      EXPECT_EQ(archive_item_get_write_stream(item->handle, 0, &stream),
                IsCurrent(item->version) ? AR_ERR_NOT_FOUND : AR_ERR_NOT_CURRENT_SLICE);
      return;
    }
    if (draw < 10) return static_cast<void>(GetStream(*item, draw < 8));
    if (draw < 12) return Complete(*item);
    if (draw < 13) return SetUserValue(*item);
    if (draw < 14) return DeleteStream(*item);
    if (draw < 15) return Notarise(*item);
    Undo(item);
  }

  void Close(ItemRef item) {
    world_.Note("close", item->label);
    EXPECT_EQ(archive_item_close(item->handle), 0);
    items_.erase(item);
  }

  void Complete(const Item& item) {
    world_.Note("complete", item.label);
    int expected = Refusal(item.version);
    if (expected == 0 && HasWriteStream(item.version)) expected = AR_ERR_INVALID_PARAMS;
    if (item.version->completed) expected = 0;
    EXPECT_EQ(archive_item_complete(item.handle), expected);
    if (expected == 0) item.version->completed = true;
  }

  void SetUserValue(const Item& item) {
    const std::string value = Noise(dice_.Below(3) * AR_MAX_USER_VALUE_SIZE / 2, dice_.Below(2));
    world_.Note("user value", item.label, value.size());
    EXPECT_EQ(archive_item_set_user_value(item.handle, value), Refusal(item.version));
    if (!IsCurrent(item.version)) return;
    item.version->user_value = value;
    item.version->completed = false;
    item.version->last_edit = ++world_.clock;
  }

  void Notarise(const Item& item) {
    const std::string noise = Noise(archive_notary_hash_size(ar()), ++world_.clock);
    const Hash hash(noise.begin(), noise.end());
    world_.Note("notarise", item.label);
    const int expected = item.version->hash.empty() ? Refusal(item.version) : AR_ERR_INVALID_PARAMS;
    EXPECT_EQ(archive_notary_item_add(item.handle, hash), expected);
    if (expected != 0) return;
    item.version->hash = hash;
    world_.unwitnessed.push_back(hash);
  }

  void DeleteStream(const Item& item) {
    const uint8_t id = 1 + dice_.Below(2);
    world_.Note("delete stream", item.label, +id);
    int expected = Refusal(item.version);
    if (expected == 0 && !item.version->streams.contains(id)) expected = AR_ERR_NOT_FOUND;
    for (const Stream& stream : streams_) {
      if (expected == 0 && stream.version == item.version && stream.id == id) {
        expected = AR_ERR_INVALID_PARAMS;
      }
    }
    EXPECT_EQ(archive_item_del_stream(item.handle, id), expected);
    if (expected != 0) return;
    item.version->streams.erase(id);
    item.version->completed = false;
    item.version->last_edit = ++world_.clock;
  }

  void Undo(ItemRef item) {
    world_.Note("undo", item->label);
    const VersionPtr version = item->version;
    ar_item* handle = item->handle;
    items_.erase(item);
    const auto shares = [&](const auto& other) { return other.version == version; };
    const bool shared = std::any_of(items_.begin(), items_.end(), shares) ||
                        std::any_of(streams_.begin(), streams_.end(), shares);
    const int expected = shared ? AR_ERR_INVALID_PARAMS : Refusal(version);
    EXPECT_EQ(archive_item_undo(handle), expected);
    if (expected != 0) return world_.Note("  refused");
    const Slice& slice = world_.slices.back();
    const Picture& ground =
        slice.record.type == AR_SLICE_DIFFERENTIAL ? world_.Base()->shown : slice.before;
    Picture& shown = world_.Shown();
    std::map<VersionPtr, VersionPtr> copies;
    for (const std::string& name : names_) {
      if (Find(shown, name) != version) continue;
      shown.erase(name);
      const VersionPtr older = Find(ground, name);
      if (!older) continue;
      shown[name] = older;
      if (older == Find(slice.before, name)) continue;
      if (!copies.contains(older)) copies[older] = world_.Copy(name, *older);
      shown[name] = copies[older];
    }
  }

  bool GetStream(const Item& item, bool writes) {
    const uint8_t id = dice_.OneIn(3) ? 1 + dice_.Below(2) : 0;
    const std::string label = item.label + ':' + std::to_string(id);
    world_.Note(writes ? "write stream" : "read stream", label);
    ar_stream* stream = nullptr;
    if (writes) {
      EXPECT_EQ(archive_item_get_write_stream(item.handle, id, &stream), Refusal(item.version));
    } else {
      EXPECT_EQ(archive_item_get_read_stream(item.handle, id, &stream),
                item.version->streams.contains(id) ? 0 : AR_ERR_NOT_FOUND);
    }
    if (stream == nullptr) return false;
    if (writes) {
      if (!item.version->streams.contains(id)) Changed(*item.version, id);
      item.version->completed = false;
      item.version->hash.clear();
    }
    streams_.push_back({stream, item.version, label, id, writes});
    return true;
  }

  void UseStream() {
    if (streams_.empty()) return;
    const auto stream = dice_.Any(streams_);
    const uint64_t draw = dice_.Below(12);
    if (draw < 2 || IsGone(stream->version)) return Close(stream);
    if (draw < 3) {
      world_.Note("flush", stream->label);
      EXPECT_EQ(archive_stream_flush(stream->handle), 0);
    } else if (draw < (stream->writes ? 6 : 11)) {
      Read(*stream, Offset(archive_stream_get_size(stream->handle)), Length());
    } else {
      Change(*stream);
    }
  }

  void Close(StreamRef stream) {
    world_.Note("close", stream->label);
    EXPECT_EQ(archive_stream_close(stream->handle), 0);
    streams_.erase(stream);
  }

  std::string& Changed(Version& version, uint8_t stream_id) {
    version.last_edit = ++world_.clock;
    return version.streams[stream_id];
  }

  void Truncate(const Stream& stream, uint64_t size) {
    world_.Note("truncate", stream.label, size);
    EXPECT_EQ(archive_stream_truncate(stream.handle, size), 0);
    Changed(*stream.version, stream.id).resize(size);
  }

  // The handle has seen the bytes that must not come back.
  void ShrinkAndGrow(const Stream& stream) {
    const uint64_t size = stream.version->streams.at(stream.id).size();
    const uint64_t cut = Offset(size);
    EXPECT_EQ(archive_stream_flush(stream.handle), 0);
    Read(stream, cut, 1);
    Truncate(stream, cut);
    Truncate(stream, size);
    Read(stream, cut, Length());
  }

  void Change(const Stream& stream) {
    const bool allowed = stream.writes && IsCurrent(stream.version);
    std::string scratch;
    std::string& bytes = allowed ? Changed(*stream.version, stream.id) : scratch;
    const uint64_t offset = Offset(bytes.size());
    const uint32_t length = Length();
    const uint64_t draw = dice_.Below(10);
    int result = 0;
    if (draw < 6) {
      const uint64_t seed = dice_.Below(3);
      const std::string content = seed == 0 ? Text(length) : Noise(length, seed);
      world_.Note("write", stream.label, offset, length, "content", seed);
      result = archive_stream_write(stream.handle, offset, content.data(), length,
                                    dice_.OneIn(8) ? dice_.Below(4) : 0);
      if (length == 0) return;
      bytes.resize(std::max(bytes.size(), offset + length));
      bytes.replace(offset, length, content);
    } else if (draw < 8) {
      world_.Note("truncate", stream.label, offset);
      result = archive_stream_truncate(stream.handle, offset);
      bytes.resize(offset);
    } else {
      world_.Note("punch", stream.label, offset, length);
      result = archive_stream_punch_hole(stream.handle, offset, length);
      const auto within = [&](uint64_t at) { return bytes.begin() + std::min(at, bytes.size()); };
      std::fill(within(offset), within(offset + length), '\0');
    }
    if (stream.writes) {
      EXPECT_EQ(result, Refusal(stream.version));
    } else {
      EXPECT_THAT(result, testing::AnyOf(AR_ERR_INVALID_PARAMS, AR_ERR_NOT_CURRENT_SLICE));
    }
  }

  // Piece by piece, with the holes told apart.
  void Read(const Stream& stream, uint64_t offset, uint32_t length) {
    const std::string& bytes = stream.version->streams.at(stream.id);
    std::string read(length, '?');
    world_.Note("read", stream.label, offset, read.size());
    std::size_t at = 0;
    for (uint32_t done = 1; done != 0; at += done) {
      const int result =
          archive_stream_read(stream.handle, offset + at, &read[at], read.size() - at, &done);
      ASSERT_THAT(result, testing::AnyOf(0, AR_ERR_HOLE));
      if (result == AR_ERR_HOLE) std::fill_n(&read[at], done, '\0');
    }
    EXPECT_TRUE(
        SameBytes(read.substr(0, at), bytes.substr(std::min(offset, bytes.size()), length)));
  }

  std::pair<std::string, std::string> TwoNames() {
    const std::size_t first = dice_.Below(names_.size());
    return {names_[first], names_[(first + 1 + dice_.Below(names_.size() - 1)) % names_.size()]};
  }

  void Link() {
    const auto [from, to] = TwoNames();
    const VersionPtr old = Find(world_.Shown(), from);
    int expected = IsCurrent(Find(world_.Shown(), to)) ? AR_ERR_INVALID_PARAMS : 0;
    if (!old) expected = AR_ERR_NOT_FOUND;
    if (expected == 0) world_.Note("link", to, "to", from);
    EXPECT_EQ(archive_item_link(ar(), to, from), expected);
    if (expected != 0) return;
    const VersionPtr version = Adopted(to, old);
    world_.Shown()[to] = version;
    if (InfoOf(ar(), from).slice_id == world_.OpenId()) world_.Shown()[from] = version;
  }

  void Rename() {
    const auto [from, to] = TwoNames();
    const VersionPtr old = Find(world_.Shown(), from);
    int expected = IsCurrent(Find(world_.Shown(), to)) ? AR_ERR_INVALID_PARAMS : 0;
    if (!old || !old->completed) expected = AR_ERR_NOT_FOUND;
    if (expected == 0) world_.Note("rename", from, "to", to);
    EXPECT_EQ(archive_item_rename(ar(), to, from), expected);
    if (expected != 0) return;
    const VersionPtr version = Adopted(to, old);
    world_.Shown()[to] = version;
    world_.Shown().erase(from);
  }

  void Delete() {
    const std::string& name = *dice_.Any(names_);
    const bool recursive = dice_.OneIn(2);
    world_.Note("delete", name, recursive ? "recursively" : "");
    int expected = world_.Shown().contains(name) ? 0 : AR_ERR_NOT_FOUND;
    for (const std::string& doomed : names_) {
      if (expected != 0) break;
      if (doomed != name && !(recursive && doomed.starts_with(name + '/'))) continue;
      const VersionPtr version = Find(world_.Shown(), doomed);
      if (IsCurrent(version) && HasWriteStream(version)) {
        expected = AR_ERR_INVALID_PARAMS;
      } else {
        Unname(doomed);
      }
    }
    EXPECT_EQ(archive_item_del(ar(), name, recursive), expected);
  }

  World& world_;
  Dice dice_;
  std::vector<std::string> names_;
  std::list<Item> items_;
  std::list<Stream> streams_;
};

struct Scene {
  const char* name;
  uint64_t seed;
  Storage storage;
  ar_mode mode;
  bool dedup;
  uint64_t split_size = 0;
  bool upkeep = false;
};
void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.name; }

class History {
 public:
  History(const Scene& scene, uint64_t seed)
      : scene_(scene),
        dice_{{seed}},
        storage_(scene.storage),
        writers_{{world_, {"a", "b", "c", "d", "a/e"}, seed * 3 + 1},
                 {world_, {"x", "x/a", "x/a/b"}, seed * 3 + 2}} {
    world_.ar.configure = [this](archive* ar) {
      if (scene_.split_size != 0) archive_set_split_size(ar, scene_.split_size);
      archive_set_punch_hole_thresholds(ar, dice_.OneIn(2) ? 0 : 100, 0, 4096);
      archive_set_flush_on_commit(ar, dice_.OneIn(3));
    };
    KIV_ASSERT(world_.ar.Open(storage_, scene.mode | AR_OPEN_CREATE) == 0);
    archive_set_reuse_delay(world_.ar, 0);
    ChooseSettings();
    archive_set_dedup(target_, !dice_.OneIn(2));
  }

  void Run(int rounds) {
    for (int round = 0; round < rounds && !Failed(); ++round) {
      if (!world_.Writing()) Create();
      if (!Failed()) Work();
      if (!Failed()) Interlude();
    }
    CloseAll();
    if (!Failed()) Reopen();
    if (!Failed()) Check();
    if (!Failed() && scene_.upkeep) RemoveAll();
    if (Failed()) std::cout << world_.steps.str();
  }

 private:
  archive* ar() const { return world_.ar; }

  void CloseAll() {
    for (Writer& writer : writers_) writer.CloseAll();
  }

  void ChooseSettings() {
    archive_set_dedup(ar(), scene_.dedup && !dice_.OneIn(8));
    archive_set_chunking_alg(ar(), dice_.OneIn(4));
    EXPECT_EQ(archive_set_compr_lvl(ar(), dice_.Below(3)), 0);
  }

  // Calm times alternate with busy ones, in which one writer works alone, or both do while commits
  // come between their steps.
  void Work() {
    if (dice_.OneIn(10)) calm_ = !calm_;
    if (calm_) {
      for (int left = dice_.Below(3); left >= 0 && !Failed(); --left) writers_[1].Nudge();
      return;
    }
    const auto work = [steps = 1 + dice_.Below(24)](Writer& writer) {
      for (uint64_t step = 0; step < steps && !Failed(); ++step) writer.Step();
    };
    if (!dice_.OneIn(5)) return work(writers_[0]);
    world_.Note("-- side by side");
    const kiv_co_ref first = spawn([&] { work(writers_[0]); });
    const kiv_co_ref second = spawn([&] { work(writers_[1]); });
    for (int commits = 0; commits < 3; ++commits) {
      kiv_co_schedule();
      EXPECT_EQ(archive_commit(ar()), 0);
    }
    kiv_co_join(first);
    kiv_co_join(second);
  }

  void Interlude() {
    const uint64_t draw = dice_.Below(12);
    if (draw == 0) Commit();
    if (draw == 1) Reopen();
    if (draw == 2) ChooseSettings();
    if (draw == 3) Witness();
    if (draw == 4 && scene_.upkeep) dice_.OneIn(2) ? CleanUp() : Remove(world_.slices.size() - 1);
    if (draw < 6 || Failed()) return;
    Finish();
    while (scene_.upkeep && !Failed() && (!dice_.OneIn(3) || world_.slices.size() > 6)) Upkeep();
  }

  void Upkeep() {
    const uint64_t draw = dice_.Below(12);
    if (world_.slices.empty() || draw == 0) return Punch();
    if (draw < 4) return Remove(dice_.Below(world_.slices.size()));
    if (!copies_.empty() && (draw < 5 || copies_.size() > 5)) return RemoveCopy();
    if (dice_.OneIn(2)) Witness();
    Export(dice_.OneIn(2) ? world_.slices.back() : *dice_.Any(world_.slices));
  }

  void Create() {
    const Slice* last = world_.slices.empty() ? nullptr : &world_.slices.back();
    uint8_t type = dice_.OneIn(5) ? AR_SLICE_DIFFERENTIAL : AR_SLICE_INCREMENTAL;
    if (last == nullptr || dice_.OneIn(12)) type = AR_SLICE_FULL;
    if (type == AR_SLICE_DIFFERENTIAL && world_.Base() == nullptr) {
      EXPECT_EQ(archive_slice_create(ar(), type), AR_ERR_INVALID_PARAMS);
      type = AR_SLICE_INCREMENTAL;
    }
    if (type != AR_SLICE_INCREMENTAL && dice_.OneIn(3)) {
      world_.Note("start a chain");
      EXPECT_EQ(archive_slice_start_chain(ar(), type), 0);
    }
    world_.Note("==== create slice", last_id_ + 1, "of type", +type);
    ASSERT_EQ(archive_slice_create(ar(), type), 0);
    Slice slice;
    ASSERT_EQ(ar_slice_last(ar(), &slice.record, true, false), 0);
    EXPECT_EQ(slice.record.id, ++last_id_);
    EXPECT_EQ(slice.record.type, type);
    EXPECT_EQ(slice.record.base_id, type == AR_SLICE_FULL ? last_id_ : last->record.base_id);
    if (type != AR_SLICE_FULL) {
      slice.before = last->shown;
      slice.complete_before = last->LastComplete();
    }
    world_.slices.push_back(std::move(slice));
    Begin();
  }

  // What the open slice shows before anything is written. A differential has its own copy of each
  // version of the base that some name has left since.
  void Begin() {
    Slice& slice = world_.slices.back();
    slice.shown = slice.before;
    if (slice.record.type != AR_SLICE_DIFFERENTIAL) return;
    const Slice& base = *world_.Base();
    slice.shown = base.shown;
    for (const auto& [name, version] : base.shown) {
      if (Find(slice.before, name) == version || slice.shown[name] != version) continue;
      const VersionPtr copy = world_.Copy(name, *version);
      for (auto& entry : slice.shown) {
        if (entry.second == version) entry.second = copy;
      }
    }
    ExpectSlice(ar(), slice, world_.roots, kOriginal);
  }

  void Finish() {
    if (!dice_.OneIn(3)) CloseAll();
    world_.Note("finish");
    ASSERT_EQ(archive_slice_finish(ar()), 0);
    world_.slices.back().record.unfinished = false;
    ExpectSlice(ar(), world_.slices.back(), world_.roots, kOriginal);
  }

  // A reader sees all that was written, also through items that are still open.
  void Commit() {
    world_.Note("commit");
    ASSERT_EQ(archive_commit(ar()), 0);
    const TestArchive reader(storage_, AR_MODE_READONLY);
    ExpectSlice(reader, world_.slices.back(), world_.roots, kOriginal);
    EXPECT_EQ(Validate(reader), 0);
  }

  void Reopen() {
    CloseAll();
    world_.Note("reopen");
    world_.ar.Reopen(scene_.mode);
    ChooseSettings();
  }

  void Witness() {
    world_.Note("complete the notary tree");
    Hash root(archive_notary_hash_size(ar()));
    const int found = archive_notary_tree_root(ar(), root);
    ASSERT_THAT(found, testing::AnyOf(0, AR_ERR_NOT_FOUND));
    ASSERT_EQ(archive_notary_tree_complete(ar(), 1, root), found);
    for (const Hash& hash : world_.unwitnessed) world_.roots[hash] = root;
    world_.unwitnessed.clear();
  }

  void Check() {
    if (Failed()) return;
    ExpectSlices(ar(), world_.slices, world_.roots, kOriginal);
    EXPECT_EQ(Validate(ar()), 0);
  }

  void CheckTarget() {
    if (Failed()) return;
    if (dice_.OneIn(4)) target_.Reopen(AR_MODE_REWRITE);
    ExpectSlices(target_, copies_, world_.roots, kCopy);
    EXPECT_EQ(Validate(target_), 0) << "in the target";
  }

  void CleanUp() {
    CloseAll();
    world_.Note("clean up");
    ASSERT_EQ(archive_slice_cleanup(ar()), 0);
    Begin();
    Check();
  }

  void Remove(std::size_t index) {
    CloseAll();
    const uint32_t id = world_.slices[index].record.id;
    world_.Note("remove slice", id);
    ASSERT_EQ(archive_slice_rm(ar(), id, nullptr), 0);
    world_.slices.erase(world_.slices.begin() + index);
    ar_item_list list{.slice_id = id};
    EXPECT_EQ(ar_item_list_start(ar(), &list), AR_ERR_NOT_FOUND);
    ar_item_list_release(&list);
    Check();
  }

  void Punch() {
    world_.Note("punch holes");
    EXPECT_EQ(archive_punch_holes(ar()), 0);
    EmptyPageCache();
    Check();
  }

  void Export(const Slice& slice) {
    world_.Note("export slice", slice.record.id);
    int expected = 0;
    for (const auto& [name, version] : slice.shown) {
      const Hash& hash = version->hash;
      if (!hash.empty() && !world_.roots.contains(hash)) expected = AR_ERR_NOT_FOUND;
    }
    for (const Slice& copy : copies_) {
      if (copy.record.uuid == slice.record.uuid) expected = AR_ERR_EXISTS;
    }
    const ar_export_request request{slice.record.id};
    ASSERT_EQ(archive_slice_export(target_, ar(), &request), expected);
    if (expected == AR_ERR_EXISTS) return;
    if (expected == 0) {
      Slice copy = slice;
      ASSERT_EQ(archive_slice_query_by_uuid(target_, &slice.record.uuid, &copy.record), 0);
      world_.Note("  as", copy.record.id, "of type", +copy.record.type);
      EXPECT_FALSE(copy.record.unfinished);
      copies_.push_back(std::move(copy));
    }
    CheckTarget();
  }

  void RemoveCopy() {
    const auto copy = dice_.Any(copies_);
    world_.Note("remove the target's slice", copy->record.id);
    ASSERT_EQ(archive_slice_rm(target_, copy->record.id, nullptr), 0);
    copies_.erase(copy);
    CheckTarget();
  }

  void RemoveAll() {
    if (world_.Writing()) Remove(world_.slices.size() - 1);
    while (!world_.slices.empty() && !Failed()) Remove(dice_.Below(world_.slices.size()));
    while (!copies_.empty() && !Failed()) RemoveCopy();
    for (archive* emptied : {ar(), target_.get()}) {
      ar_space_usage usage;
      archive_get_space_usage(emptied, &usage);
      EXPECT_EQ(std::tuple(usage.data, usage.user, usage.compressed), std::tuple(0, 0, 0));
    }
  }

  const Scene scene_;
  Dice dice_;
  TestStorage storage_;
  World world_;
  Writer writers_[2];
  uint32_t last_id_ = 0;
  bool calm_ = false;

  TestStorage target_storage_;
  TestArchive target_{target_storage_, AR_MODE_REWRITE | AR_OPEN_CREATE};
  std::vector<Slice> copies_;
};

uint64_t Setting(const char* name, uint64_t otherwise) {
  const char* text = std::getenv(name);
  return text == nullptr ? otherwise : std::strtoull(text, nullptr, 10);
}

class RandomHistory : public testing::TestWithParam<Scene> {};

TEST_P(RandomHistory, ShowsWhatTheModelShows) {
  const Scene& scene = GetParam();
  const uint64_t first = Setting("TRELVIK_SEED", scene.seed);
  RunningProcess process;
  for (uint64_t seed = first; seed < first + Setting("TRELVIK_RUNS", 1) && !Failed(); ++seed) {
    run_in(process, [&] { History(scene, seed).Run(scene.upkeep ? 70 : 150); });
    EXPECT_FALSE(Failed()) << "with TRELVIK_SEED=" << seed;
  }
}

constexpr Scene kScenes[] = {
    {"Append", 1, Storage::kFolder, AR_MODE_APPEND, false},
    {"AppendDedupVolumes", 2, Storage::kFolder, AR_MODE_APPEND, true, 1 << 20},
    {"Rewrite", 3, Storage::kFolder, AR_MODE_REWRITE, false},
    {"RewriteDedup", 4, Storage::kFolder, AR_MODE_REWRITE, true},
    {"UpkeepAppendDedup", 5, Storage::kFolder, AR_MODE_APPEND, true, 0, true},
    {"UpkeepRewrite", 6, Storage::kFolder, AR_MODE_REWRITE, false, 0, true},
    {"UpkeepRewriteDedupVolumes", 7, Storage::kFolder, AR_MODE_REWRITE, true, 1 << 20, true},
    {"UpkeepObjects", 8, Storage::kObjects, AR_MODE_APPEND, false, 0, true},
};
INSTANTIATE_TEST_SUITE_P(Archive, RandomHistory, testing::ValuesIn(kScenes),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace ArchiveModel
