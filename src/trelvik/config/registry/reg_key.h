#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/config/registry/reg_value.h"

// Access rights for a new key. The emulated registry has none.
struct reg_access_internals;

namespace Common {

// A handle on one key of the registry. Names are compared without regard to case, and paths
// separate them with backslashes. A failed operation leaves its out-parameter as it was.
//
// Changes are seen at once through all handles of the same registry. They reach the disk when the
// last handle or iterator inside their file ends; a failure to save is sent as an error event.
//
// One thread uses a handle or iterator at a time; several may use different ones. A handle outlives
// the deletion of its key: nothing is then found, and creating fails with kRegAccessToDeletedItem.
class RegKey {
 public:
  // A position among a key's entries. Creating and deleting entries beside it makes it neither skip
  // nor repeat any other.
  class Iterator {
   public:
    virtual ~Iterator() = default;
    virtual void Next() = 0;
    // False past the last entry, and once the key is deleted.
    virtual bool Valid() const = 0;
  };

  class KeyIterator : public Iterator {
   public:
    // Null when the iterator is not valid, or its entry was deleted or cannot be opened.
    virtual std::unique_ptr<RegKey> GetKey() const = 0;
  };

  class ValueIterator : public Iterator {
   public:
    // Null when the iterator is not valid or its entry was deleted.
    virtual std::unique_ptr<RegValue> GetValue() const = 0;
  };

  virtual ~RegKey() = default;

  // The key's own name as it is stored. Never fails.
  virtual Error GetName(String& name) const = 0;

  // An iterator on the first entry of that kind; null when the key is deleted.
  virtual std::unique_ptr<ValueIterator> GetValues() const = 0;
  virtual std::unique_ptr<KeyIterator> GetSubkeys() const = 0;

  // Opens the value, which is created as an empty string when it is missing.
  virtual Error CreateValue(StringView name, std::unique_ptr<RegValue>& value) = 0;

  // kRegValueNotFound when there is none, and always for a name with a backslash inside.
  virtual Error OpenValue(StringView name, std::unique_ptr<RegValue>& value) const = 0;
  virtual Error DeleteValue(StringView name) = 0;

  // Opens the key at the path, creating what is missing on the way.
  virtual Error CreateSubkey(StringView path, std::unique_ptr<RegKey>& key,
                             const reg_access_internals* access = nullptr) = 0;

  // kRegSubkeyNotFound when there is none.
  virtual Error OpenSubkey(StringView path, std::unique_ptr<RegKey>& key) const = 0;

  // Deletes the key at the path with everything below it. The flags mean nothing here.
  virtual Error DeleteSubkey(StringView path) = 0;
  virtual Error DeleteSubkeyForced(StringView path, uint32_t flags) = 0;
};

}  // namespace Common
