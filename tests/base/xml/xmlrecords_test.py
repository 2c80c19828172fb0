"""xmlrecords_test.py GENERATOR: a schema that records can't express is refused with a message that says why."""
import pathlib
import subprocess
import sys
import tempfile

SCHEMA = """<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:zar="http://ktlite.local/ns/records"
  xmlns:t="urn:t" targetNamespace="urn:t" zar:prefix="T">{}</xs:schema>"""


def record(content):
    return f'<xs:complexType name="R"><xs:sequence>{content}</xs:sequence></xs:complexType>'


def element(name, more="", kind="xs:string"):
    return f'<xs:element name="{name}" type="{kind}" {more}/>'


def choice(*alternatives):
    return f"<xs:choice>{''.join(alternatives)}</xs:choice>"


# Each with a part of the message; None: it is accepted.
CASES = [
    (record("<xs:annotation><xs:documentation>b</xs:documentation></xs:annotation>" + element("a")), None),
    (record(element("a", 'zar:shrot="b"')), 'R/a: zar:shrot="b" has no meaning'),
    (record(element("a", 'zar:match="names"')), 'zar:match="names" has no meaning'),
    (record(element("a", 'default="b"')), "only an attribute can have a default"),
    (record(element("a", kind="xs:date")), "xs:date is not supported"),
    (record(element("a", kind="t:Missing")), "no type t:Missing"),
    (record(element("a", 'maxOccurs="2"', "xs:boolean")), "a is a list of booleans"),
    (record(element("a-b") + element("aB")), "two members are called aB"),
    (record('<xs:element name="a"><xs:complexType/></xs:element>'), "the element a needs a named type"),
    (record('<xs:group ref="t:g" minOccurs="0"/>'), "a group stands exactly once"),
    (record(choice(f"<xs:sequence>{element('a')}</xs:sequence>")), "xs:sequence is not supported in xs:choice"),
    (record(choice(element("a"), element("b", 'zar:number="1"'))), "the number of b must be above 1"),
    (record(choice(*(element(f"a{i}") for i in range(50)))), "each needs a record of its own"),
    ('<xs:simpleType name="S"><xs:restriction base="xs:int"/></xs:simpleType>', "must list its values"),
]


def main(generator):
    failures = 0
    with tempfile.TemporaryDirectory() as folder:
        for content, message in CASES:
            pathlib.Path(folder, "t.xsd").write_text(SCHEMA.format(content), encoding="utf-8")
            run = subprocess.run([sys.executable, generator, folder, folder, "t.xsd"], capture_output=True, text=True)
            accepted = run.returncode == 0
            if accepted != (message is None) or (message and message not in run.stderr):
                print(f"{content}\n  expected: {message}\n  got: {run.stderr or None}")
                failures += 1
    return failures


if __name__ == "__main__":
    sys.exit(main(sys.argv[1]))
