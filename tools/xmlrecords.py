#!/usr/bin/env python3
"""Turns XML Schemas into the records, enumerations and tables that base/xml writes and parses.

  xmlrecords.py SOURCE_ROOT OUTPUT_ROOT path/of/family.xsd…

The build runs it (ktlite_schema in cmake/xml.cmake) and gets path/of/family.xsd.h and .cpp. To add a message, add its
rows to a schema. To add a family, write a schema beside its module and name it in the module's CMakeLists.txt; the
tests in tests/zar/schemas then cover it by themselves.

A schema is plain XML Schema. What XML Schema has no word for stands in attributes of a namespace of ours, here with the
prefix zar:

  on xs:schema       prefix   what the names of its types begin with in C++ (ZarScip)
                     match    "namespace": an arriving element must be in its namespace; otherwise its name is enough
                     misfit   "refuse": a document with an element that doesn't fit is refused, not read in part
                     missing  "refuse": so is one that lacks a required element, which otherwise keeps its default
                     escaped  "accept": a text without any "<" is read as a document whose markup is escaped
  on an element      short    its short name
                     match    "name" or "namespace", where it departs from its schema
                     number   in a choice: what xml::chosenNumber says of it (the kind of a body or a fault), where
                              that isn't the number of the alternative before it plus one; the first has 1
  on a member        name     the C++ member, where the element's or attribute's own name won't do
  on a type          name     the C++ type, where it isn't the prefix and the type's own name
  on xs:choice       name     the member that holds it (a std::variant); "choice" when there is no name
  on an optional inner xs:sequence   name   the member that holds its elements together
  on a type's xs:sequence   order   "any": its elements may arrive in any order (xs:all admits no lists)
  on an enumeration  unknown  what a text reads as that is none of its values: the first one, unless this names
                              another; empty: -1, which is none
  on xs:enumeration  name     the enumerator

A named or global type becomes a struct, an optional member a std::optional, a repeated one a std::vector, xs:any the
list `unparsed`, xs:anyType the markup inside the element, text content the member `text`. The default of an attribute
is what it reads as when it is missing; a new record doesn't have it. What the records can't express is refused with a
message, never left out.
"""
import os
import re
import sys
import xml.etree.ElementTree as ElementTree

XS = "{http://www.w3.org/2001/XMLSchema}"
ZAR = "{http://ktlite.local/ns/records}"
SCALARS = {
    "string": ("text", "std::string"), "anyType": ("verbatim", "std::string"), "boolean": ("boolean", "bool"),
    "byte": ("int8", "std::int8_t"), "short": ("int16", "std::int16_t"), "int": ("int32", "std::int32_t"),
    "long": ("int64", "std::int64_t"), "unsignedByte": ("uint8", "std::uint8_t"),
    "unsignedShort": ("uint16", "std::uint16_t"), "unsignedInt": ("uint32", "std::uint32_t"),
    "unsignedLong": ("uint64", "std::uint64_t"), "double": ("float64", "double"),
    "base64Binary": ("bytes", "std::vector<std::uint8_t>"),
}
KEYWORDS = set("""alignas alignof and asm auto bool break case catch char class concept const continue default delete do
    double else enum explicit export extern false float for friend goto if inline int long mutable namespace new not
    operator or private protected public register requires return short signed sizeof static struct switch template this
    throw true try typedef typename union unsigned using virtual void volatile while xor""".split())
# A std::variant of more alternatives than this takes minutes to compile.
WIDEST_VARIANT = 40
# The parser has one bit for each member that may come in any order.
MOST_IN_ANY_ORDER = 64

# The part of XML Schema that records can be made of: what may stand inside each tag.
PARTICLES = {"sequence", "all", "choice", "group"}
CHILDREN = {
    "schema": {"import", "element", "complexType", "simpleType", "group"},
    "complexType": PARTICLES | {"attribute", "complexContent", "simpleContent"},
    "complexContent": {"extension"}, "simpleContent": {"extension"}, "extension": PARTICLES | {"attribute"},
    "group": {"sequence", "all", "choice"}, "sequence": {"element", "any", "sequence", "choice", "group"},
    "all": {"element"}, "choice": {"element", "any"}, "element": {"complexType"},
    "simpleType": {"restriction"}, "restriction": {"enumeration"},
}
# Our own words, each with the values that it takes; None: any.
WORDS = {
    "prefix": None, "name": None, "short": None, "number": None, "unknown": None, "match": {"name", "namespace"},
    "misfit": {"refuse"}, "missing": {"refuse"}, "escaped": {"accept"}, "order": {"any"},
}


def fail(where, message):
    sys.exit(f"{where}: {message}")


def check_vocabulary(node, where):
    """Fails for whatever would otherwise be passed over in silence, at `node` or below."""
    tag = node.tag.removeprefix(XS)
    if node.get("name"):
        where += "/" + node.get("name")
    for attribute, value in node.attrib.items():
        word = attribute.removeprefix(ZAR)
        if word != attribute and (word not in WORDS or (WORDS[word] and value not in WORDS[word])):
            fail(where, f'zar:{word}="{value}" has no meaning')
    if "fixed" in node.attrib or (tag == "element" and "default" in node.attrib):
        fail(where, "only an attribute can have a default, and no value can be fixed")
    if tag == "group" and occurrences(node) != (1, 1):
        fail(where, "a group stands exactly once")
    for child in node:
        inner = child.tag.removeprefix(XS)
        if inner == "annotation":
            continue
        if inner not in CHILDREN.get(tag, ()):
            fail(where, f"xs:{inner} is not supported in xs:{tag}")
        if inner == "element" and tag != "schema" and not (child.get("type") or child.get("ref")):
            fail(where, f"the element {child.get('name')} needs a named type")
        check_vocabulary(child, where)


def occurrences(node):
    """The least and the most; None for no limit."""
    most = node.get("maxOccurs", "1")
    return int(node.get("minOccurs", "1")), None if most == "unbounded" else int(most)


def upper(name):
    return name[0].upper() + name[1:]


def identifier(text):
    words = re.split(r"[^A-Za-z0-9]+", text)
    name = words[0] + "".join(upper(word) for word in words[1:] if word)
    if not name or name[0].isdigit():
        return "_" + name
    return name + "_" if name in KEYWORDS else name


class Enumeration:
    """A simple type, which lists its texts."""

    def __init__(self, schema, node, name):
        self.schema, self.name = schema, node.get(ZAR + "name", schema.prefix + name)
        values = node.findall(f"{XS}restriction/{XS}enumeration")
        self.values = [value.get("value") for value in values]
        self.enumerators = [value.get(ZAR + "name") or identifier(value.get("value")) for value in values]
        if not values:
            fail(self.name, "a simple type must list its values")
        unknown = node.get(ZAR + "unknown", self.values[0])
        if unknown and unknown not in self.values:
            fail(self.name, f"{unknown} is none of its values")
        self.unknown = self.values.index(unknown) if unknown else -1


class Member:
    """A row of a record's table, and the C++ member behind it. `target` is its C++ type, record or enumeration."""

    def __init__(self, kind, name="", cpp="", **more):
        self.kind, self.name, self.cpp = kind, name, cpp or identifier(name)
        self.schema, self.target, self.short, self.qualified = None, "std::string", None, False
        self.minimum, self.maximum, self.preset, self.alternatives = 1, 1, None, []
        self.number = None  # of an alternative
        self.__dict__.update(more)

    def is_wide_choice(self):
        return len(self.alternatives) > WIDEST_VARIANT

    def depends_on(self):
        if self.kind == "choice":
            return [record for one in self.alternatives for record in one.depends_on()]
        return [self.target] if self.kind in ("record", "group") else []


class Record:
    """A complex type, or an optional run of elements inside one."""

    def __init__(self, schema, node, name):
        self.schema, self.node, self.name = schema, node, node.get(ZAR + "name", schema.prefix + name)
        self.base, self.attributes, self.content, self.text, self.any_order = None, [], [], None, False
        self.element = None  # its global element
        self.cyclic = False

    def resolve(self):
        node = self.node
        extension = node.find(f"{XS}complexContent/{XS}extension")
        simple = node.find(f"{XS}simpleContent/{XS}extension")
        if extension is not None:
            self.base = self.schema.type_of(extension.get("base"))[1]
            node = extension
        elif simple is not None:
            if self.schema.type_of(simple.get("base"))[0] != "text":
                fail(self.name, "only text can stand beside attributes")
            self.text = Member("text", cpp=simple.get(ZAR + "name", "text"))
            node = simple
        elif node.get("mixed") == "true":
            self.text = Member("text", cpp="text")
        self.find_members(node, self.content)
        self.find_attributes(node)
        if len(self.content) > MOST_IN_ANY_ORDER and self.any_order:
            fail(self.name, f"at most {MOST_IN_ANY_ORDER} elements can come in any order")
        names = [member.cpp for member in self.attributes + self.content + [self.text] if member]
        for name in names:
            if names.count(name) > 1:
                fail(self.name, f"two members are called {name}; give one a zar:name")

    def find_attributes(self, node):
        for attribute in node.findall(XS + "attribute"):
            kind, target = self.schema.type_of(attribute.get("type"))
            self.attributes.append(Member(
                kind, attribute.get("name"), attribute.get(ZAR + "name"), schema=self.schema, target=target,
                minimum=int(attribute.get("use") == "required"), preset=attribute.get("default")))

    def find_members(self, node, into):
        for child in node:
            tag = child.tag.removeprefix(XS)
            minimum, maximum = occurrences(child)
            if tag in ("sequence", "all"):
                self.any_order |= tag == "all" or child.get(ZAR + "order") == "any"
                if maximum != 1:
                    fail(self.name, "only a choice can be repeated")
                if minimum == 0:
                    into.append(self.inner_group(child))
                else:
                    self.find_members(child, into)
            elif tag == "group":
                schema, local = self.schema.scope(child.get("ref"))
                self.find_members(schema.groups[local], into)
            elif tag == "choice":
                into.append(self.choice(child))
            elif tag == "any":
                into.append(Member("wildcard", cpp="unparsed", minimum=0, maximum=maximum))
            elif tag == "element":
                into.append(self.schema.element_member(child, minimum, maximum))

    def choice(self, node):
        minimum, maximum = occurrences(node)
        choice = Member("choice", cpp=node.get(ZAR + "name", "choice"), minimum=minimum, maximum=maximum)
        self.find_members(node, choice.alternatives)
        previous = 0
        for alternative in choice.alternatives:
            alternative.number = int(alternative.number or previous + 1)
            if alternative.number <= previous:
                fail(self.name, f"the number of {alternative.name} must be above {previous}")
            previous = alternative.number
        if choice.is_wide_choice():
            records = {one.target for one in choice.alternatives if one.kind == "record" and one.maximum == 1}
            if len(records) != len(choice.alternatives):
                fail(self.name, "so wide a choice tells its alternatives apart by type: each needs a record of its own")
        return choice

    def inner_group(self, node):
        name = node.get(ZAR + "name")
        if not name:
            fail(self.name, "an optional inner sequence needs a zar:name")
        record = Record(self.schema, self.node, "")
        record.name = self.name + upper(name)
        record.find_members(node, record.content)
        self.schema.inner_groups.append(record)
        return Member("group", cpp=name, target=record, minimum=0)

    def all_of(self, what):
        return (self.base.all_of(what) if self.base else []) + getattr(self, what)

    def text_member(self):
        return self.text or (self.base.text_member() if self.base else None)


class Schema:
    """One .xsd file. What it declares is known by its name there."""
    loaded = {}

    @classmethod
    def load(cls, path):
        path = os.path.normpath(path)
        if path not in cls.loaded:
            cls.loaded[path] = schema = cls()
            schema.read(path)
        return cls.loaded[path]

    def read(self, path):
        self.path, self.prefixes = path, {}
        root = None
        for event, value in ElementTree.iterparse(path, events=("start-ns", "start")):
            if event == "start-ns":
                self.prefixes[value[0]] = value[1]
            elif root is None:
                root = value
        check_vocabulary(root, path)
        self.namespace, self.prefix = root.get("targetNamespace"), root.get(ZAR + "prefix")
        self.qualified = root.get(ZAR + "match") == "namespace"
        self.recovers = root.get(ZAR + "misfit") != "refuse"
        self.complete = root.get(ZAR + "missing") == "refuse"
        self.maybe_escaped = root.get(ZAR + "escaped") == "accept"
        self.imports = {}
        for node in root.findall(XS + "import"):
            imported = Schema.load(os.path.join(os.path.dirname(path), node.get("schemaLocation")))
            self.imports[imported.namespace] = imported
        self.records, self.enumerations, self.groups, self.elements = {}, {}, {}, {}
        self.inner_groups = []
        for node in root:
            name = node.get("name")
            if node.tag == XS + "complexType":
                self.records[name] = Record(self, node, name)
            elif node.tag == XS + "simpleType":
                self.enumerations[name] = Enumeration(self, node, name)
            elif node.tag == XS + "group":
                self.groups[name] = node
            elif node.tag == XS + "element":
                self.elements[name] = node
                inner = node.find(XS + "complexType")
                if inner is not None:
                    self.records[name] = Record(self, inner, upper(name))
        for node in self.elements.values():
            target = self.element_type(node)[1]
            if isinstance(target, Record) and target.element is None:
                target.element = node
        for record in list(self.records.values()):
            record.resolve()

    def scope(self, name):
        prefix, _, local = name.rpartition(":")
        namespace = self.prefixes.get(prefix, "")
        schema = self if namespace == self.namespace else self.imports.get(namespace)
        if schema is None and namespace != XS[1:-1]:
            fail(self.path, f"the schema of {name} is not imported")
        return schema, local

    def type_of(self, name):
        """The kind of a type, and its record, enumeration or C++ type."""
        schema, local = self.scope(name)
        if schema is None:
            return SCALARS.get(local) or fail(self.path, f"{name} is not supported")
        if local in schema.records:
            return "record", schema.records[local]
        if local in schema.enumerations:
            return "enumeration", schema.enumerations[local]
        return fail(self.path, f"no type {name}")

    def element_type(self, node):
        return self.type_of(node.get("type")) if node.get("type") else ("record", self.records[node.get("name")])

    def element_member(self, node, minimum, maximum):
        schema, declared = self, node
        if node.get("ref"):
            schema, local = self.scope(node.get("ref"))
            declared = schema.elements[local]
        kind, target = schema.element_type(declared)
        if kind == "boolean" and maximum != 1:
            fail(self.path, f"{declared.get('name')} is a list of booleans, whose values have no addresses")
        return Member(kind, declared.get("name"), node.get(ZAR + "name"), schema=schema, target=target,
                      short=declared.get(ZAR + "short"), minimum=minimum, maximum=maximum,
                      number=node.get(ZAR + "number"), qualified=schema.is_qualified(declared))

    def is_qualified(self, element):
        """Whether the namespace matters when this element arrives; `element` is None for a type without one."""
        match = element.get(ZAR + "match") if element is not None else None
        return match == "namespace" if match else self.qualified


class Output:
    """The header and the source file of one schema, which lies at `relative` below `source_root`."""

    def __init__(self, source_root, relative):
        schema = Schema.load(os.path.join(source_root, relative))
        self.source_root, self.schema, self.relative = source_root, schema, relative
        self.name = re.sub(r"\W", "_", relative)
        self.xmlns = f"k{self.name}Xmlns"
        self.records = self.in_order(schema.inner_groups + list(schema.records.values()))
        self.enumerations = list(schema.enumerations.values())

    def in_order(self, records):
        """Every record after those that it holds. One that holds itself, if only through others, breaks the circle at
        a list, which may hold what isn't complete yet."""
        done, open_, order = set(), [], []

        def visit(record):
            if record in open_:
                for one in open_[open_.index(record):]:
                    one.cyclic = True
                return
            if record in done or record.schema is not self.schema:
                return
            open_.append(record)
            if record.base:
                visit(record.base)
            for member in record.content:
                for needed in member.depends_on():
                    visit(needed)
            open_.pop()
            done.add(record)
            order.append(record)

        for record in records:
            visit(record)
        return order

    # ---- C++ types ----

    def value_type(self, member):
        return member.target if isinstance(member.target, str) else member.target.name

    def is_list(self, member, record):
        recursive = member.kind == "record" and record.cyclic and member.target.cyclic
        return member.maximum != 1 or (recursive and member.minimum == 0)

    def held_type(self, member, record):
        """The type of a member, with the holder through which the tables reach its values."""
        value = self.value_type(member) if member.kind != "choice" else self.choice_type(member, record)
        if self.is_list(member, record):
            return f"std::vector<{value}>", f"&xml::kList<{value}>"
        if member.minimum == 0 and member.kind != "choice":
            return f"std::optional<{value}>", f"&xml::kOptional<{value}>"
        return value, "nullptr"

    def choice_type(self, choice, record):
        return record.name + "::" + upper(choice.cpp)

    def variant(self, choice):
        name = upper(choice.cpp)
        types = ["std::monostate"] + [self.alternative_type(one) for one in choice.alternatives]
        indexes = [f"k{upper(one.cpp)} = {index}" for index, one in enumerate(choice.alternatives, 1)]
        return [f"  using {name} = std::variant<{', '.join(types)}>;",
                f"  enum {name}Index : std::size_t {{ {', '.join(indexes)} }};"]

    def any_record(self, choice):
        name = upper(choice.cpp)
        types = ",\n        ".join(self.value_type(one) for one in choice.alternatives)
        return [f"  struct {name} : xml::AnyRecord {{", f"    {name}() = default;",
                f"    template <xml::OneOf<\n        {types}> Record>",
                f"    {name}(Record record) : AnyRecord(std::in_place, std::move(record)) {{}}", "  };"]

    def alternative_type(self, member):
        return self.value_type(member) if member.maximum == 1 else f"std::vector<{self.value_type(member)}>"

    # ---- Header ----

    def header(self):
        lines = [f"// Generated from {self.relative}.", "#pragma once", "", '#include "base/xml/record.h"']
        for schema in self.schema.imports.values():
            lines.append(f'#include "{os.path.relpath(schema.path, self.source_root)}.h"')
        lines += ["", f"extern const xml::Schema {self.name};", ""]
        for enumeration in self.enumerations:
            lines += [f"enum class {enumeration.name} : std::int32_t {{ {', '.join(enumeration.enumerators)} }};",
                      f"const xml::Enumeration& namesOf({enumeration.name});", ""]
        lines += [f"struct {record.name};" for record in self.records if record.cyclic]
        for record in self.records:
            lines += self.struct(record)
        return "\n".join(lines) + "\n"

    def struct(self, record):
        base = f" : {record.base.name}" if record.base else ""
        lines = [f"struct {record.name}{base} {{"]
        if record not in self.schema.inner_groups:
            lines.append("  static const xml::Type xmlType;")
        for member in record.content:
            if member.kind == "choice":
                lines += self.any_record(member) if member.is_wide_choice() else self.variant(member)
        text = [record.text] if record.text else []
        for member in text + record.attributes + record.content:
            # An initializer would need the types of a circle before they are complete.
            circular = record.cyclic and any(target.cyclic for target in member.depends_on())
            held = self.held_type(member, record)[0].replace(record.name + "::", "")
            lines.append(f"  {held} {member.cpp}{'' if circular else '{}'};")
        compare = ";" if record.cyclic else " = default;"
        return lines + ["", f"  bool operator==(const {record.name}&) const{compare}", "};", ""]

    # ---- Tables ----

    def source(self):
        lines = [f"// Generated from {self.relative}.", f'#include "{self.relative}.h"', "",
                 '#pragma GCC diagnostic ignored "-Winvalid-offsetof"', "", "namespace {", "",
                 "using xml::Kind;", f'constexpr std::string_view {self.xmlns} = "{self.schema.namespace}";', ""]
        for enumeration in self.enumerations + self.imported_enumerations():
            texts = ", ".join(f'"{value}"' for value in enumeration.values)
            lines += [f"constexpr std::string_view k{enumeration.name}Texts[] = {{{texts}}};",
                      f"constexpr xml::Enumeration k{enumeration.name}{{k{enumeration.name}Texts, "
                      f"{enumeration.unknown}}};"]
        types = []
        for record in self.records:
            if record in self.schema.inner_groups:
                continue
            lines += self.tables(record)
            types.append(record)
        lines += ["", "}  // namespace", ""]
        for enumeration in self.enumerations:
            lines.append(f"const xml::Enumeration& namesOf({enumeration.name}) {{ return k{enumeration.name}; }}")
        for record in types:
            lines.append(self.type(record))
            if record.cyclic:
                lines.append(f"bool {record.name}::operator==(const {record.name}& other) const {{ "
                             "return xml::writtenAlike(xmlType, this, &other); }")
        pointers = ", ".join(f"&{record.name}::xmlType" for record in types)
        lines += ["", f"constinit const xml::Type* const k{self.name}Types[] = {{{pointers}}};",
                  f'constinit const xml::Schema {self.name}{{"{self.relative}", {self.xmlns}, k{self.name}Types}};']
        return "\n".join(lines) + "\n"

    def imported_enumerations(self):
        members = [member for record in self.records for member in record.all_of("attributes") + record.all_of("content")]
        targets = [member.target for member in members if member.kind == "enumeration"]
        return list(dict.fromkeys(target for target in targets if target.schema is not self.schema))

    def tables(self, record):
        """The rows of a record, after the tables that they refer to."""
        self.before = []
        rows = {"Attributes": [self.row(member, record, record) for member in record.all_of("attributes")],
                "Content": []}
        for member in record.all_of("content"):
            if member.kind != "group":
                rows["Content"].append(self.row(member, record, record))
                continue
            group = f"k{record.name}{upper(member.cpp)}Group"
            self.before.append(f"constexpr xml::Member {group}{{{', '.join(self.place(member, record))}}};")
            rows["Content"] += [self.row(inner, record, member.target, group) for inner in member.target.content]
        text = record.text_member()
        if text:
            self.before.append(f"constexpr xml::Member k{record.name}Text{{{', '.join(self.place(text, record))}}};")
        return self.before + [line for name in rows if rows[name]
                              for line in [f"constexpr xml::Member k{record.name}{name}[] = {{", *rows[name], "};"]]

    def place(self, member, owner):
        """Where a member lies in `owner`, which is the record itself or an inner group of it."""
        holder = self.held_type(member, owner)[1]
        return [f".offset = offsetof({owner.name}, {member.cpp})"] + self.holder(member, holder)

    @staticmethod
    def holder(member, holder):
        fields = []
        if member.minimum > 1:
            fields.append(f".min = {member.minimum}")
        if member.maximum != 1:
            fields.append(f".max = {member.maximum or 'xml::kUnbounded'}")
        if holder != "nullptr":
            fields.append(f".holder = {holder}")
        return fields

    def row(self, member, record, owner, group=None, alternative=False):
        fields = []
        if member.kind not in ("wildcard", "choice"):
            xmlns = self.xmlns if member.schema is self.schema else f'"{member.schema.namespace}"'
            fields += [f'.name = "{member.name}"', f'.shortName = "{member.short or member.name}"', f".xmlns = {xmlns}"]
        fields.append(f".kind = Kind::{member.kind}")
        if member.qualified:
            fields.append(".qualified = true")
        if alternative:
            holder = "nullptr" if member.maximum == 1 else f"&xml::kList<{self.value_type(member)}>"
            fields += [f".number = {member.number}"] + self.holder(member, holder)
        else:
            if member.minimum and not group:
                fields.append(".required = true")
            fields += self.place(member, owner)
        if member.kind == "record":
            fields.append(f".detail = &{member.target.name}::xmlType")
        elif member.kind == "enumeration":
            fields.append(f".detail = &k{member.target.name}")
        elif member.kind == "choice":
            fields.append(f".detail = &{self.choice(member, record, owner)}")
        if member.preset is not None:
            fields.append(f'.preset = "{member.preset}"')
        if group:
            fields.append(f".within = &{group}")
        return "    {" + ", ".join(fields) + "},"

    def choice(self, choice, record, owner):
        name = f"k{record.name}{upper(choice.cpp)}Choice"
        rows = [self.row(one, record, owner, alternative=True) for one in choice.alternatives]
        held = "xml::AnyRecord" if choice.is_wide_choice() else self.choice_type(choice, owner)
        self.before += [f"constexpr xml::Member {name}Alternatives[] = {{", *rows, "};",
                        f"constexpr xml::Choice {name} = xml::choiceOf<{held}>({name}Alternatives);"]
        return name

    def type(self, record):
        name, schema, element = f"k{record.name}", self.schema, record.element
        flags = {"qualified": schema.is_qualified(element), "recovers": schema.recovers,
                 "complete": schema.complete, "maybeEscaped": schema.maybe_escaped, "anyOrder": record.any_order}
        fields = [f'.name = "{record.name}"', f".xmlns = {self.xmlns}",
                  f'.element = "{element.get("name") if element is not None else ""}"']
        fields += [f".{flag} = {str(value).lower()}" for flag, value in flags.items()]
        fields.append(f".attributes = {name}Attributes" if record.all_of("attributes") else ".attributes = {}")
        fields.append(f".content = {name}Content" if record.all_of("content") else ".content = {}")
        fields.append(f".text = &{name}Text" if record.text_member() else ".text = nullptr")
        fields += [f".create = xml::createRecord<{record.name}>", f".destroy = xml::destroyRecord<{record.name}>"]
        return f"constinit const xml::Type {record.name}::xmlType{{{', '.join(fields)}}};"


def write(path, text):
    with open(path, "w", encoding="utf-8") as file:
        file.write(text)


def main(source_root, output_root, *schemas):
    for relative in schemas:
        output = Output(source_root, relative)
        target = os.path.join(output_root, relative)
        os.makedirs(os.path.dirname(target), exist_ok=True)
        write(target + ".h", output.header())
        write(target + ".cpp", output.source())
    first = os.path.join(output_root, schemas[0])
    write(first + ".d", f"{first}.cpp: {' '.join(Schema.loaded)}\n")


if __name__ == "__main__":
    main(*sys.argv[1:])
