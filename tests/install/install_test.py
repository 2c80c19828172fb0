"""install_test.py SOURCES BUILD SERVICE   builds other people's projects against the installed library.

One is the program of README.md, taken from there with its CMakeLists.txt, which then joins a meeting of the loopback
service; the other one is a copy of examples/.
"""

import _ctypes
import ctypes
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import threading


def run(*command):
    done = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    if done.returncode:
        sys.exit(f"{' '.join(map(str, command))}\n{done.stdout}")


def build(project, prefix):
    run("cmake", "-S", project, "-B", project / "build", "-G", "Ninja", "-Werror=dev",
        f"-DCMAKE_PREFIX_PATH={prefix}")
    run("cmake", "--build", project / "build")


def join_meeting(program, service):
    """The program says that it is in the meeting, and ends well when Enter is pressed. Otherwise it says why not."""
    with subprocess.Popen([service], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as loopback:
        address = {}
        for line in loopback.stdout:
            if not line.strip():
                break
            name, address[name] = re.split(r"\s{2,}", line.strip())
        invitation = [address["Meeting service"], address["Invitation"]]
        cases = [([], {}, "ADDRESS", 2),
                 (invitation, {}, "certificate", 1),
                 (invitation, {"SSL_CERT_FILE": address["Authority"]}, "Loopback meeting", 0)]
        for arguments, environment, expected, code in cases:
            host = subprocess.Popen([program, *arguments], cwd=program.parent, env=os.environ | environment,
                                    stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
            patience = threading.Timer(30, host.kill)
            patience.start()
            said = host.stdout.readline()
            host.communicate("\n")
            patience.cancel()
            if expected not in said or host.returncode != code:
                sys.exit(f"The program of README.md said {said!r} and ended with {host.returncode}")
        loopback.communicate("")


def load_and_let_go(library):
    """As a plug-in host does. Threads of the library may still be running then."""
    _ctypes.dlclose(ctypes.CDLL(library)._handle)
    if library.resolve().as_posix() not in pathlib.Path("/proc/self/maps").read_text():
        sys.exit("The library is unloaded under its threads")


def main(sources, binaries, service):
    readme = (sources / "README.md").read_text()
    blocks = dict(re.findall(r"```(cmake|cpp)\n(.*?)```", readme, re.S))
    with tempfile.TemporaryDirectory() as scratch:
        scratch = pathlib.Path(scratch)
        prefix, application, examples = scratch / "prefix", scratch / "application", scratch / "examples"
        run("cmake", "--install", binaries, "--prefix", prefix)
        library, = prefix.glob("lib/**/libktlite.so")
        if b".debug_info" in library.read_bytes():
            sys.exit("The installed library has debug information")
        if b"libspdlog" in library.read_bytes():
            sys.exit("The functions of an application's own spdlog would take the place of ours")
        load_and_let_go(library)
        application.mkdir()
        (application / "CMakeLists.txt").write_text(blocks["cmake"])
        (application / "main.cpp").write_text(blocks["cpp"])
        build(application, prefix)
        join_meeting(application / "build" / "application", service)
        shutil.copytree(sources / "examples", examples)
        build(examples, prefix)


main(*map(pathlib.Path, sys.argv[1:]))
