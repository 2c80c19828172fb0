"""includes.py ROOT   fails when a file includes across the layers of the house or up the floors of the stack, and when
modules include each other in a circle."""

import graphlib
import pathlib
import re
import sys

DOOR = "zar/deriduzuviz"

# Who may include whom, besides its own folder. "ktlite" is include/ktlite. The engine also sees the door's own headers.
ALLOWED = {
    "include": {"ktlite"},
    "src": {"ktlite", "base", "platform"},
    "zar": {"base", "platform"},
    "base": {"platform"},
    "platform": set(),
    "bridges": {"base", "platform"},
    "loopback": {"zar", "base", "platform"},
    "examples": {"ktlite"},
}

# The floors of zar/ from the lowest up, each {side: folders}. A folder includes from its own floor and those below.
# Signalling and media don't know each other. The door is values and declarations, which the floors behind it define.
FLOORS = [
    {None: ["records"]},
    {"signalling": ["protocolstack", "commands", "conferenceserver", "emcp", "networkservice"], "media": ["ice", "srtp"]},
    {"signalling": ["service", "portal", "scip", "cmcp", "scel", "vcap", "xmpp"],
     "media": ["mediapayload", "rtp", "rateshaper", "packetcache", "codecs"]},
    {"signalling": ["portal/plugin", "xmpp/plugin"]},
    {None: ["client"]},
    {None: ["deriduzuviz", "deriduzuviz/statistics", "deriduzuviz/devices"]},
    {None: ["deriduzuviz/endpoint", "deriduzuviz/participants", "deriduzuviz/view", "conferenceui"]},
    {None: ["deriduzuviz/meeting"]},
]
PLACES = {f"zar/{folder}": (floor, side)
          for floor, sides in enumerate(FLOORS) for side, folders in sides.items() for folder in folders}

INCLUDE = re.compile(r'^\s*#\s*include\s*["<]((?:ktlite|tests|%s)/[^">]+)[">]' % "|".join(ALLOWED), re.M)


def folders_of(name):
    """Innermost first."""
    return [folder.as_posix() for folder in pathlib.PurePosixPath(name).parents]


def place_of(name):
    return next((PLACES[folder] for folder in folders_of(name) if folder in PLACES), None)


def is_record(included):
    """What is generated from a schema is values only, wherever the schema lies."""
    return included.endswith(".xsd.h")


def objection(name, included):
    layer, included_layer = name.split("/")[0], included.split("/")[0]
    if layer == "src" and folders_of(included)[0] == DOOR:
        return None
    if included_layer not in ALLOWED[layer] | {layer}:
        return f"{layer} may not include {included}"
    if layer == included_layer == "zar" and not is_record(included) and place_of(name) and place_of(included):
        (floor, side), (included_floor, included_side) = place_of(name), place_of(included)
        if included_floor > floor:
            return f"{included} is on a higher floor"
        if side and included_side and side != included_side:
            return f"{side} may not include {included}, which is {included_side}"
    return None


def main(root):
    def module_of(name):
        return next(folder for folder in folders_of(name) if (root / folder / "CMakeLists.txt").exists())

    wrong, needs = [], {}
    for layer in ALLOWED:
        for path in sorted((root / layer).rglob("*")):
            if path.suffix not in {".h", ".hpp", ".cpp"}:
                continue
            name = path.relative_to(root).as_posix()
            if layer == "zar" and not place_of(name):
                wrong.append(f"{name} is on no floor")
            for included in INCLUDE.findall(path.read_text()):
                if text := objection(name, included):
                    wrong.append(f"{name}: {text}")
                elif not is_record(included) and module_of(name) != module_of(included):
                    needs.setdefault(module_of(name), set()).add(module_of(included))
    try:
        graphlib.TopologicalSorter(needs).prepare()
    except graphlib.CycleError as circle:
        wrong.append("a circle of includes: " + " -> ".join(reversed(circle.args[1])))
    print("\n".join(wrong) or "Every include keeps to the layers.")
    return bool(wrong)


sys.exit(main(pathlib.Path(sys.argv[1])))
