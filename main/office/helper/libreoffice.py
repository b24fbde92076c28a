"""The commands that find, run and install LibreOffice."""
import hashlib
import importlib.util
import os
import platform
import posixpath
import re
import shutil
import signal
import subprocess
import sys
import tempfile
import urllib.request
from pathlib import Path

from .inspection import inspect
from .package import Package, local
from .results import Failure, MAX_DIAGNOSTIC_LENGTH, ZOOM_SIDE, need

MAX_RENDERED_PAGES = 300
CONVERSION_TIMEOUT_SECONDS = 110

MODULES = {
    "openpyxl": "openpyxl",
    "pandas": "pandas",
    "python-pptx": "pptx",
    "python-docx": "docx",
    "Pillow": "PIL",
    "lxml": "lxml",
    "pypdfium2": "pypdfium2",
}
# (sys.platform, machine) to the address and SHA-256 of an official build. A release fills this in.
PINNED_LIBREOFFICE = {}

PROFILE_SETTINGS = """<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Calc/Formula/Load"><prop oor:name="OOXMLRecalcMode"><value>0</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="DisableMacrosExecution"><value>true</value></prop></item>
<item oor:path="/org.openoffice.Office.Common/Security/Scripting"><prop oor:name="BlockUntrustedRefererLinks"><value>true</value></prop></item>
</oor:items>"""
BUNDLED_PROGRAMS = ["LibreOffice.app/Contents/MacOS/soffice", "LibreOffice/program/soffice.com", "program/soffice.com"]


def libreoffice_cache():
    """Shared by the workspaces of one account and organization."""
    return Path(os.environ.get("OSTREL_PYTHON_STATE") or Path(sys.prefix).parent.parent) / "libreoffice"


def is_program(file):
    return os.path.isfile(file) and os.access(file, os.X_OK)


def find_soffice(explicit):
    if explicit is not None:
        if not (os.path.isabs(explicit) and is_program(explicit)):
            raise Failure("soffice_invalid", "--soffice must be the absolute path of a working LibreOffice program.")
        return explicit
    homes = ["/Applications", Path.home() / "Applications", *map(os.environ.get, ["ProgramFiles", "ProgramFiles(x86)"])]
    # Not shutil.which, which on Windows would also take a program of the workspace.
    folders = [folder for folder in os.get_exec_path() if os.path.isabs(folder)]
    candidates = [
        *(libreoffice_cache() / program for program in BUNDLED_PROGRAMS),
        *(Path(folder, name) for folder in folders for name in ("soffice", "soffice.com", "libreoffice")),
        *(Path(home, program) for home in homes if home for program in BUNDLED_PROGRAMS),
    ]
    return next((str(file) for file in candidates if is_program(file)), None)


def check(soffice=None):
    modules = {name: importlib.util.find_spec(module) is not None for name, module in MODULES.items()}
    return {
        "ok": True,
        "python": platform.python_version(),
        "modules": modules,
        "missing": [name for name, is_present in modules.items() if not is_present],
        "executables": {"soffice": find_soffice(soffice)},
    }


def run_program(command, timeout):
    # A file and no pipe: a helper process that LibreOffice leaves behind would hold a pipe open.
    with tempfile.TemporaryFile() as log:
        process = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=log, stderr=log, start_new_session=True)
        try:
            code = process.wait(timeout)
        except subprocess.TimeoutExpired:
            code = None
        finally:
            if process.poll() is None:
                kill_tree(process)
        log.seek(max(0, log.seek(0, os.SEEK_END) - 4 * MAX_DIAGNOSTIC_LENGTH))
        text = log.read().decode(errors="replace").replace(str(Path.home()), "~")
    text = re.sub(r"(?i)(://)[^/\s@]+@|((?:token|password|secret|key)=)\S+", r"\1\2***", text)
    details = {"exit_code": code, "diagnostic": text.strip()[-MAX_DIAGNOSTIC_LENGTH:]}
    if code is None:
        raise Failure("timeout", f"{Path(command[0]).name} did not finish within {timeout} seconds.", **details)
    if code != 0:
        raise Failure("process_failed", f"{Path(command[0]).name} failed.", **details)
    return details


def kill_tree(process):
    if os.name == "nt":
        taskkill = Path(os.environ.get("SystemRoot", r"C:\Windows"), "System32", "taskkill.exe")
        subprocess.run([taskkill, "/PID", str(process.pid), "/T", "/F"], capture_output=True)
    else:
        os.killpg(process.pid, signal.SIGKILL)
    process.wait()


def convert(name, output_dir, soffice, extension):
    """Converts a copy of the file, with a profile that is thrown away. Returns the result in the new folder."""
    source, folder = Package(name).file, Path(output_dir).absolute()
    program = find_soffice(soffice)
    if program is None:
        raise Failure("soffice_not_found", "LibreOffice was not found. See install-libreoffice.")
    if os.path.lexists(folder):
        raise Failure("output_exists", f"{output_dir} exists already. Name a new folder.")
    with tempfile.TemporaryDirectory(prefix="ostrel-office-", ignore_cleanup_errors=True) as temporary:
        work = Path(temporary)
        (work / "profile/user").mkdir(parents=True)
        (work / "profile/user/registrymodifications.xcu").write_text(PROFILE_SETTINGS)
        copied = shutil.copyfile(source, work / f"source{source.suffix}")
        profile = f"-env:UserInstallation={(work / 'profile').as_uri()}"
        words = ["--headless", "--norestore", "--convert-to", extension, "--outdir", str(work / "out"), str(copied)]
        details = run_program([program, profile, *words], CONVERSION_TIMEOUT_SECONDS)
        converted = work / "out" / f"source.{extension}"
        # LibreOffice exits with 0 also when it could not read the file.
        if not converted.is_file():
            raise Failure("conversion_failed", "LibreOffice could not convert the file.", **details)
        folder.mkdir(parents=True)
        return Path(shutil.move(converted, folder / f"{source.stem}.{extension}"))


def render(file, output_dir, soffice=None):
    pdf = convert(file, output_dir, soffice, "pdf")
    if importlib.util.find_spec("pypdfium2") is None:
        message = "The PDF was made, but no page images: the Python module pypdfium2 is not in this environment."
        raise Failure("missing_module", message, pdf=str(pdf))
    document = need("pypdfium2").PdfDocument(str(pdf))
    if len(document) > MAX_RENDERED_PAGES:
        raise Failure("too_many_pages", f"The PDF has {len(document)} pages, too many for images.", pdf=str(pdf))
    pages = [str(pdf.parent / f"page-{number}.png") for number in range(1, len(document) + 1)]
    for page, image in zip(document, pages):
        page.render(scale=ZOOM_SIDE / max(page.get_size())).to_pil().save(image)
    return {"ok": True, "pdf": str(pdf), "page_count": len(pages), "page_directory": str(pdf.parent), "pages": pages[:5]}


def recalc(file, output_dir, soffice=None, offset=0, limit=10):
    package = Package(file)
    if local(package.tree(package.main_part()).tag) != "workbook":
        raise Failure("wrong_file_type", "Only a workbook can be recalculated.")
    output = convert(file, output_dir, soffice, "xlsx")
    return {**inspect(output, offset, limit), "output": str(output)}


def install_libreoffice(soffice=None):
    if found := find_soffice(soffice):
        return {"ok": True, "downloaded": False, "executables": {"soffice": found}}
    pinned = PINNED_LIBREOFFICE.get((sys.platform, platform.machine().lower()))
    if pinned is None:
        raise Failure("no_pinned_build", "This version pins no LibreOffice for this system. The user can install it.")
    (address, expected), cache = pinned, libreoffice_cache()
    cache.parent.mkdir(parents=True, exist_ok=True)
    with tempfile.TemporaryDirectory(prefix=".libreoffice-", dir=cache.parent) as temporary:
        work = Path(temporary)
        archive, unpacked, digest = work / posixpath.basename(address), work / "unpacked", hashlib.sha256()
        with urllib.request.urlopen(address, timeout=60) as response, open(archive, "wb") as output:
            while piece := response.read(1 << 20):
                digest.update(piece)
                output.write(piece)
        if digest.hexdigest() != expected:
            raise Failure("digest_mismatch", "The download is not the pinned build, and was discarded.")
        unpack_libreoffice(archive, unpacked)
        if not any(is_program(unpacked / program) for program in BUNDLED_PROGRAMS):
            raise Failure("install_failed", "The download holds no LibreOffice program.")
        # Another workspace may have been faster.
        if not find_soffice(None):
            shutil.rmtree(cache, ignore_errors=True)
            unpacked.rename(cache)
    return {"ok": True, "downloaded": True, "executables": {"soffice": find_soffice(None)}}


def unpack_libreoffice(archive, target):
    if os.name == "nt":
        # An administrative install only extracts. The installer wants the quotes inside the argument.
        msiexec = Path(os.environ.get("SystemRoot", r"C:\Windows"), "System32", "msiexec.exe")
        subprocess.run(f'"{msiexec}" /a "{archive}" /qn TARGETDIR="{target}"', check=True, timeout=600)
        return
    volume = archive.with_name("volume")
    run_program(["/usr/bin/hdiutil", "attach", "-nobrowse", "-readonly", "-mountpoint", str(volume), str(archive)], 300)
    try:
        run_program(["/usr/bin/ditto", str(volume / "LibreOffice.app"), str(target / "LibreOffice.app")], 600)
    finally:
        run_program(["/usr/bin/hdiutil", "detach", "-force", str(volume)], 60)
