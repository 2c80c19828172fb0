// The body of a web form, as in "name=Ada+L&city=K%C3%B6ln".
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace ovra5::urlform {

/// Hands over each field in its order, with the escapes undone. Any bytes are a form: a "%" that begins no escape
/// stands for itself, and a field without "=" is empty. No copy of a value stays behind, so it may be a secret.
void read(std::string_view body, const std::function<void(const std::string& name, std::string&& value)>& take);

}  // namespace ovra5::urlform
