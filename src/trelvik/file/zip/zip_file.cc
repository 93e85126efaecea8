#include "trelvik/file/zip/zip_file.h"

#include <algorithm>
#include <utility>

#include "trelvik/file/zip/file_in_zip.h"
#include "trelvik/file/zip/zip_archive.h"

namespace {

// One entry of one archive.
struct zip_place {
  const zip_file_header& Entry() const { return Archive->Entries()[Index]; }
  bool operator==(const zip_place&) const = default;

  std::shared_ptr<zip_file_state> Archive;
  size_t Index = 0;
};

class zip_identifier final : public file_identifier {
 public:
  explicit zip_identifier(zip_place place) : Place(std::move(place)) {}

  std::unique_ptr<file_identifier> Clone() const override {
    return std::make_unique<zip_identifier>(Place);
  }

  const zip_place Place;
};

class zip_iterator final : public i_dir::iterator {
 public:
  explicit zip_iterator(zip_place place) : place_(std::move(place)) {}

  const zip_place& Place() const { return place_; }

  void Next() override {
    if (HasError()) return;
    if (place_.Index + 1 < place_.Archive->Entries().size()) {
      ++place_.Index;
    } else {
      last_error = FileError(LINE_TAG, kFileEof);
    }
  }

  std::unique_ptr<file_identifier> GetIdentifier() override {
    return std::make_unique<zip_identifier>(place_);
  }
  Common::String FileName() override { return place_.Entry().Name; }
  int64_t Size() override { return place_.Entry().Size; }
  int64_t SizeOnDisk() override { return place_.Entry().CompressedSize; }
  file_type FileType() override { return file_type::regular; }

 private:
  zip_place place_;
};

// Null for what is missing, has failed or is of another back end.
const zip_place* PlaceOf(const file_identifier* identifier) {
  const auto* ours = dynamic_cast<const zip_identifier*>(identifier);
  return ours ? &ours->Place : nullptr;
}

const zip_place* PlaceOf(const dir_iterator* iterator) {
  const auto* ours = dynamic_cast<const zip_iterator*>(iterator);
  return ours && !ours->HasError() ? &ours->Place() : nullptr;
}

char16_t Fold(char16_t unit) {
  if (unit >= u'a' && unit <= u'z') return unit - u'a' + u'A';
  return unit == u'\\' ? u'/' : unit;
}

class zip_file_impl final : public si_dir {
 public:
  explicit zip_file_impl(std::shared_ptr<zip_file_state> archive) : archive_(std::move(archive)) {}

  std::unique_ptr<iterator> GetIterator() override { return StandOn({archive_, 0}); }

  std::unique_ptr<iterator> GetIterator(Common::StringView name) override {
    const std::vector<zip_file_header>& entries = archive_->Entries();
    for (size_t index = 0; index < entries.size(); ++index) {
      if (std::ranges::equal(entries[index].Name, name, {}, Fold, Fold)) {
        return StandOn({archive_, index});
      }
    }
    return Fail(LINE_TAG, kFileEof);
  }

  std::unique_ptr<iterator> GetIterator(const file_identifier* identifier) override {
    const zip_place* place = PlaceOf(identifier);
    return place ? StandOn(*place) : Fail(LINE_TAG, kFileNotFound);
  }

  std::unique_ptr<iterator> GetSelfIterator() override { return Fail(LINE_TAG, kFileUnsupported); }

  dir_relation CompareDir(const i_dir* other) override {
    return other == this ? dir_relation::same : dir_relation::unrelated;
  }

  int CompareIDs(const file_identifier& first, const file_identifier& second) override {
    const zip_place* one = PlaceOf(&first);
    const zip_place* other = PlaceOf(&second);
    return one && other && *one == *other ? 0 : 1;
  }

 private:
  si_file* DoOpenI(entry_ref entry, lock_mode) override {
    if (const auto* name = std::get_if<Common::StringView>(&entry)) {
      const auto found = GetIterator(*name);
      return found ? Open(PlaceOf(found.get())) : nullptr;
    }
    if (auto* const* standing = std::get_if<iterator*>(&entry)) return Open(PlaceOf(*standing));
    return Open(PlaceOf(std::get<const file_identifier*>(entry)));
  }

  si_dir* DoOpenDir(entry_ref entry) override {
    if (entry != entry_ref(u".")) return Fail(LINE_TAG, kFileUnsupported);
    last_error = Common::Success;
    return new zip_file_impl(archive_);
  }

  si_dir* DoOpenDirOfFile(Common::StringView&) override { return DoOpenDir(u"."); }

  si_file* Open(const zip_place* place) {
    if (!place) return Fail(LINE_TAG, kFileOpenError);
    last_error = Common::Success;
    return new file_in_zip(place->Archive, place->Entry());
  }

  std::unique_ptr<iterator> StandOn(zip_place place) {
    last_error = Common::Success;
    return std::make_unique<zip_iterator>(std::move(place));
  }

  std::nullptr_t Fail(const Common::LineTag& tag, Common::ErrorCode code) {
    last_error = FileError(tag, code);
    return nullptr;
  }

  const std::shared_ptr<zip_file_state> archive_;
};

}  // namespace

std::unique_ptr<si_dir> OpenZipFile(std::unique_ptr<ri_file> archive, Common::Error* failure) {
  const bool given = archive != nullptr;
  auto state = std::make_shared<zip_file_state>(std::move(archive));
  const Common::Error error = given ? state->Load() : FileError(LINE_TAG, kFileReadError);
  if (failure) *failure = error;
  if (error) return nullptr;
  return std::make_unique<zip_file_impl>(std::move(state));
}
