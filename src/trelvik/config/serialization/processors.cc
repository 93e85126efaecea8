#include "trelvik/config/serialization/processors.h"

const Serialization::ObscurerHolder& Serialization::GlobalObscurationProcessor() {
  static const auto* const holder = new ObscurerHolder(CreateBlowfishObscurer());
  return *holder;
}

const CustomSerialization::CredentialsProcessor& CustomSerialization::GlobalProcessor() {
  static const auto* const processor = new CredentialsProcessor;
  return *processor;
}
