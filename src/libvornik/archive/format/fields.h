// A layout is written down once, as calls `field(offset, value)`. `ar_field_writer` and
// `ar_field_reader` carry it out in either direction. Numbers are big-endian; arrays of bytes are
// copied.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>

#include "libvornik/base/big_endian.h"

struct ar_field_writer {
  uint8_t* bytes;

  template <std::unsigned_integral Number>
  void operator()(std::size_t offset, const Number& value) const {
    store_be(bytes + offset, sizeof value, value);
  }
  template <std::size_t size>
  void operator()(std::size_t offset, const std::array<uint8_t, size>& value) const {
    std::copy_n(value.begin(), size, bytes + offset);
  }
};

struct ar_field_reader {
  const uint8_t* bytes;

  template <std::unsigned_integral Number>
  void operator()(std::size_t offset, Number& value) const {
    value = static_cast<Number>(load_be(bytes + offset, sizeof value));
  }
  template <std::size_t size>
  void operator()(std::size_t offset, std::array<uint8_t, size>& value) const {
    std::copy_n(bytes + offset, size, value.begin());
  }
};
