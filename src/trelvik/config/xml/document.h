#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/core/text/string.h"

class i_file;
class o_file;

// One XML document in memory, read from and written as text or binary XML (docs/xml.md).
// A document has no locks: one thread uses it at a time.
class xml_parser {
 public:
  class tag;

  // How deep elements may nest, the root counting as 1. Deeper documents are neither read nor
  // written, so that none from outside can overflow the stack.
  static constexpr size_t kMaxDepth = 1000;

  // The flags of `write`.
  static constexpr uint32_t kIndent = 1;
  static constexpr uint32_t kByteOrderMark = 2;
  static constexpr uint32_t kNoDeclaration = 4;
  static constexpr uint32_t kBinary = 8;  // the other flags are then ignored

  // Replaces the document with the one in `file`, text or binary. False when it is malformed or the
  // file is in error; `Root` then holds what was read so far, and `line` and `column`, both counted
  // from 1, tell where reading stopped. A binary document may be well-formed and have no root.
  bool read(i_file* file, uint32_t& line, uint32_t& column);

  // Writes the document and flushes the file; without a root it does nothing. Failures are left in
  // the file's last error. A document that the format cannot hold is refused with kFileWriteError
  // before anything is written.
  void write(o_file* file, uint32_t flags) const;

  std::unique_ptr<tag> Root;
};

// One element. Names are bytes and compared exactly; values and texts are UTF-16.
class xml_parser::tag {
 public:
  class attribute {
   public:
    attribute() = default;
    attribute(Common::String value) : Value(std::move(value)) {}

    // The decimal number that the value begins with: 0 without digits, the nearest int when it is
    // out of range.
    int getInt() const;

    Common::String Value;
  };

  // An element of this name is written as a comment that holds its first text segment.
  static constexpr std::string_view CommentTagName = "!--";

  explicit tag(std::string name) : Name(std::move(name)) {}
  ~tag();
  tag(const tag&) = delete;
  tag& operator=(const tag&) = delete;

  // The first direct child of that name, or null.
  tag* findTag(std::string_view name) const;

  // The value of an attribute, or `fallback` when the element does not have it. `getCString` keeps
  // the low byte of each unit and does not convert to UTF-8.
  Common::String getString(std::string_view name, Common::StringView fallback = {}) const;
  std::string getCString(std::string_view name, std::string_view fallback = {}) const;
  int getInt(std::string_view name, int fallback = 0) const;

  void setString(std::string_view name, Common::String value);

  // Attaches `child`, and inserts an empty segment at `position`, an iterator into `Text`. The
  // child stands before the new segment; at `Text.begin()` it stands after it. Returns the child.
  tag& insertTag(std::vector<Common::String>::const_iterator position, std::unique_ptr<tag> child);

  // Attaches a new element after everything else, and returns it.
  tag& appendTag(std::string name);

  // Detaches `child` and joins the segments around it. Null when it is no child of this element.
  std::unique_ptr<tag> removeTag(const tag* child);

  std::string Name;
  std::map<std::string, attribute, std::less<>> Attributes;
  std::vector<std::unique_ptr<tag>> Children;
  // Always one more than `Children`: segment 0 stands before the first child, i + 1 after child i.
  std::vector<Common::String> Text{1};
  tag* Parent = nullptr;
};
