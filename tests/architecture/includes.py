"""includes.py ROOT   fails when a file includes across the layers of the house."""

import pathlib
import re
import sys

# Who may include whom, besides its own folder. "ktlite" is include/ktlite. The engine enters the stack by its door only.
ALLOWED = {
    "include": {"ktlite"},
    "src": {"ktlite", "zar/deriduzuviz", "base", "platform"},
    "zar": {"base", "platform"},
    "base": {"platform"},
    "platform": set(),
    "bridges": {"base", "platform"},
    "loopback": {"zar", "base", "platform"},
    "examples": {"ktlite"},
}
EXCEPTIONS = {
    ("loopback/service.cpp", "tests/kit/authority.h"): "tests and the loopback service make their certificates alike",
    ("loopback/conference/statistics.cpp", "ktlite/statistics.h"): "its statistics fill every field of the records",
}

INCLUDE = re.compile(r'^\s*#\s*include\s*["<]((?:ktlite|tests|%s)/[^">]+)[">]' % "|".join(ALLOWED), re.M)


def is_allowed(layer, included):
    return any(included.startswith(folder + "/") for folder in ALLOWED[layer] | {layer})


def main(root):
    used, wrong = set(), []
    for layer in ALLOWED:
        for path in sorted((root / layer).rglob("*")):
            if path.suffix not in {".h", ".hpp", ".cpp"}:
                continue
            name = path.relative_to(root).as_posix()
            for match in INCLUDE.finditer(path.read_text()):
                if is_allowed(layer, match[1]):
                    continue
                if (name, match[1]) in EXCEPTIONS:
                    used.add((name, match[1]))
                else:
                    wrong.append(f"{name}: {layer} may not include {match[1]}")
    wrong += [f"{name} no longer includes {included}: strike the exception"
              for name, included in EXCEPTIONS.keys() - used]
    print("\n".join(wrong) or "Every include keeps to the layers.")
    return bool(wrong)


sys.exit(main(pathlib.Path(sys.argv[1])))
