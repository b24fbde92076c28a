"""The Office helper: python -I -B -m ostrel_office COMMAND. Every command prints one JSON object.

It is one file because it is installed as one module. Packages are imported where they are used, so that
"check" runs without any of them.
"""
import argparse
import base64
import copy
import difflib
import functools
import hashlib
import importlib.util
import io
import json
import os
import platform
import posixpath
import re
import shutil
import signal
import subprocess
import sys
import tempfile
import urllib.parse
import urllib.request
import zipfile
from dataclasses import dataclass
from pathlib import Path

MAX_ENTRIES = 10_000
MAX_UNPACKED_BYTES = 2 * 1024**3
MAX_TREE_BYTES = 64 * 1024**2
MAX_TREE_ELEMENTS = 2_000_000
MAX_DIAGNOSTIC_LENGTH = 600
MAX_RENDERED_PAGES = 300
CONVERSION_TIMEOUT_SECONDS = 110
ZOOM_SIDE = 1568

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

W = "{http://schemas.openxmlformats.org/wordprocessingml/2006/main}"
A = "{http://schemas.openxmlformats.org/drawingml/2006/main}"
P = "{http://schemas.openxmlformats.org/presentationml/2006/main}"
FALLBACK = "{http://schemas.openxmlformats.org/markup-compatibility/2006}Fallback"
SAFE_XML = {"resolve_entities": False, "no_network": True, "load_dtd": False}


class Failure(Exception):
    def __init__(self, code, message, **details):
        super().__init__(message)
        self.result = {"ok": False, "code": code, "error": message, **details}


def need(module):
    try:
        return importlib.import_module(module)
    except ImportError:
        raise Failure("missing_module", f"The Python module {module} is not in this environment.") from None


def local(name):
    return name.rpartition("}")[2] if isinstance(name, str) else ""


def existing_file(name):
    file = Path(name).absolute()
    if not file.is_file():
        raise Failure("file_not_found", f"{name} is not a file.")
    return file


def write_new(name, content):
    file = Path(name).absolute()
    file.parent.mkdir(parents=True, exist_ok=True)
    try:
        with open(file, "xb") as output:
            output.write(content)
    except FileExistsError:
        raise Failure("output_exists", f"{name} exists already. Choose a new name.") from None
    return str(file)


def paged(collections, offset, limit):
    has_more = any(len(items) > offset + limit for items in collections.values())
    page = {"offset": offset, "limit": limit, "next_offset": offset + limit if has_more else None}
    return {**{name: items[offset : offset + limit] for name, items in collections.items()}, "page": page}


# Packages


class Package:
    """An Office file. Parts that are not marked as changed are saved with their bytes."""

    def __init__(self, name):
        self.file = existing_file(name)
        self.changed = set()
        self._trees = {}
        try:
            self.archive = zipfile.ZipFile(self.file)
        except zipfile.BadZipFile:
            message = "The file is not an Office Open XML package. It may be password-protected or damaged."
            raise Failure("invalid_package", message) from None
        entries = self.archive.infolist()
        self.names = {entry.filename for entry in entries}
        if len(entries) > MAX_ENTRIES or sum(entry.file_size for entry in entries) > MAX_UNPACKED_BYTES:
            raise Failure("package_too_large", "The package unpacks to more than the helper handles.")
        if len(self.names) != len(entries) or any(entry.flag_bits & 1 for entry in entries):
            raise Failure("invalid_package", "The package has repeated or encrypted entries.")
        types = self.tree("[Content_Types].xml") if "[Content_Types].xml" in self.names else []
        marks = [*self.names, *(one.get("ContentType", "") for one in types)]
        if any(re.search("vbaProject|macrosheet", mark, re.I) for mark in marks):
            raise Failure("macros_refused", "The file carries macros, and the helper does not handle such files.")

    def digest(self):
        return hashlib.sha256(self.file.read_bytes()).hexdigest()

    def tree(self, part):
        if part not in self._trees:
            if part not in self.names:
                raise Failure("invalid_package", f"The part {part} is missing.")
            content = self.archive.read(part) if self.archive.getinfo(part).file_size <= MAX_TREE_BYTES else None
            if content is None or content.count(b"<") - content.count(b"</") > MAX_TREE_ELEMENTS:
                raise Failure("package_too_large", f"The part {part} is larger than the helper handles.")
            etree = need("lxml.etree")
            try:
                root = etree.fromstring(content, etree.XMLParser(**SAFE_XML))
            except etree.XMLSyntaxError as error:
                raise Failure("invalid_package", f"{part}: {error.msg}") from None
            if root.getroottree().docinfo.doctype:
                raise Failure("invalid_package", f"{part} declares a document type.")
            self._trees[part] = root
        return self._trees[part]

    def relationships(self, part):
        """Yields id, type, target and whether the target is external."""
        folder, name = posixpath.split(part)
        listing = posixpath.join(folder, "_rels", f"{name}.rels")
        for one in self.tree(listing).iterchildren("{*}Relationship") if listing in self.names else []:
            target, is_external = one.get("Target", ""), one.get("TargetMode") == "External"
            if not is_external:
                named = posixpath.normpath(posixpath.join(folder, target.partition("#")[0] or name)).lstrip("/")
                target = named if named in self.names else urllib.parse.unquote(named)
            yield one.get("Id"), one.get("Type", "").rpartition("/")[2], target, is_external

    def related(self, part, *kinds):
        return [target for _, kind, target, is_external in self.relationships(part) if kind in kinds and not is_external]

    def listed(self, part, tag):
        """Yields each element of that name in the part, with the part that it points to."""
        targets = {key: target for key, _, target, _ in self.relationships(part)}
        for element in self.tree(part).iter(tag):
            key = next((value for name, value in element.items() if name.endswith("}id")), None)
            if key is not None:
                yield element, targets.get(key)

    def main_part(self, root_tag=None):
        part = next(iter(self.related("", "officeDocument")), None)
        if part is None:
            raise Failure("invalid_package", "The package names no main part.")
        if root_tag and self.tree(part).tag != root_tag:
            message = f"The file is no {local(root_tag)}, or is Strict Open XML and must be saved again as a normal file."
            raise Failure("wrong_file_type", message)
        return part

    def save_as(self, name):
        etree, output = need("lxml.etree"), io.BytesIO()
        with zipfile.ZipFile(output, "w", zipfile.ZIP_DEFLATED) as target:
            for entry in self.archive.infolist():
                if entry.filename in self.changed:
                    tree = self.tree(entry.filename).getroottree()
                    content = etree.tostring(tree, xml_declaration=True, encoding="UTF-8", standalone=True)
                else:
                    content = self.archive.read(entry)
                target.writestr(copy.copy(entry), content)
        return write_new(name, output.getvalue())


# inspect


def cell_name(title, cell):
    is_plain = re.fullmatch(r"[^\W\d][\w.]*", title) and not re.fullmatch(r"[A-Za-z]{1,3}\d+|[RrCc]\d*", title)
    return f"{title}!{cell}" if is_plain else "'" + title.replace("'", "''") + f"'!{cell}"


def stream_cells(package, part):
    """Reads an XML part to its end in little memory, and yields its spreadsheet cells."""
    with package.archive.open(part) as stream:
        for _, element in need("lxml.etree").iterparse(stream, **SAFE_XML):
            parent = element.getparent()
            if parent is None and element.getroottree().docinfo.doctype:
                raise ValueError("it declares a document type")
            if local(element.tag) == "c":
                yield element
            if parent is not None and local(parent.tag) != "c":
                element.clear()
                while element.getprevious() is not None:
                    del parent[0]


def inspect(name, offset=0, limit=10):
    package, formulas = Package(name), 0
    errors = [f"The part {part} is missing." for part in ("[Content_Types].xml", "_rels/.rels") if part not in package.names]
    uncached, error_cells, external, sheets = [], [], [], {}
    try:
        main = package.main_part()
        sheets = {part: sheet.get("name") for sheet, part in package.listed(main, "{*}sheet")}
    except Failure as failure:
        errors.append(str(failure))
    for part in sorted(package.names):
        try:
            if part.endswith(".rels"):
                folder, listing = posixpath.split(part)
                owner = posixpath.join(posixpath.dirname(folder), listing[: -len(".rels")])
                for _, _, target, is_external in package.relationships(owner):
                    if is_external:
                        external.append({"part": owner, "target": target[:200]})
                    elif target not in package.names:
                        errors.append(f"{part} points to {target}, which is missing.")
            elif part.endswith(".xml"):
                for cell in filter(lambda _: part in sheets, stream_cells(package, part)):
                    value, has_formula = cell.findtext("{*}v"), cell.find("{*}f") is not None
                    formulas += has_formula
                    if cell.get("t") == "e":
                        error_cells.append({"cell": cell_name(sheets[part], cell.get("r")), "error": value})
                    elif has_formula and not value and (value is None or cell.get("t") != "str"):
                        uncached.append(cell_name(sheets[part], cell.get("r")))
            elif not part.endswith("/"):
                with package.archive.open(part) as stream:
                    while stream.read(1 << 20):
                        pass
        except (Failure, SyntaxError, ValueError, zipfile.BadZipFile) as error:
            errors.append(f"{part}: {str(error)[:200]}")
    found = {
        "errors": errors,
        "missing_formula_caches": uncached,
        "error_cells": error_cells,
        "external_relationships": external,
    }
    counts = {"parts": len(package.names), "sheets": len(sheets), "formulas": formulas}
    counts.update({name: len(items) for name, items in found.items()})
    return {"ok": not errors, "errors": [], "counts": counts, **paged(found, offset, limit)}


# LibreOffice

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


# Runs of text. Word and PowerPoint differ in their elements; finding, splitting and comparing are the same.

FORMAT_RULES = {
    **dict.fromkeys(["bold", "italic", "underline", "strike"], lambda value: isinstance(value, bool)),
    "color": lambda value: isinstance(value, str) and re.fullmatch("[0-9A-Fa-f]{6}", value),
    "highlight": lambda value: isinstance(value, str) and value in HIGHLIGHTS,
    "size": lambda value: type(value) in (int, float) and 1 <= value <= 1638,
    "font": lambda value: isinstance(value, str) and 0 < len(value) < 64,
}
HIGHLIGHTS = {"yellow": "FFFF00", "green": "00FF00", "cyan": "00FFFF", "magenta": "FF00FF", "red": "FF0000", "none": ""}


def put(parent, tag, order, **attributes):
    """Sets a child, at its place in the schema's order: Office refuses a file with another order."""
    for old in parent.findall(tag):
        parent.remove(old)
    later = order[order.index(local(tag)) + 1 :]
    child = parent.makeelement(tag, attributes)
    parent.insert(next((index for index, one in enumerate(parent) if local(one.tag) in later), len(parent)), child)
    return child


def described(element):
    """A property as plain data: its only value, or its attributes and children."""
    fields = {local(name): value for name, value in element.items()}
    for child in element.iterchildren("{*}*"):
        name = local(child.tag)
        fields[name] = [fields[name], described(child)] if name in fields else described(child)
    return fields["val"] if list(fields) == ["val"] else fields or True


def properties(element, without=()):
    found = {} if element is None else described(element)
    return {name: value for name, value in ({} if found is True else found).items() if name not in without}


def field_of(value, name):
    return value.get(name, value) if isinstance(value, dict) else value


class WordText:
    CHARACTERS = {W + "tab": "\t", W + "br": "\n", W + "cr": "\n", W + "noBreakHyphen": "\u2011"}
    SWITCHES = {"b": "bold", "i": "italic", "strike": "strike"}
    ORDER = """rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint noProof
        snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr shd fitText
        vertAlign rtl cs em lang eastAsianLayout specVanish oMath rPrChange""".split()

    def __init__(self, package, main):
        styles = next((package.tree(part) for part in package.related(main, "styles")), None)
        found = [] if styles is None else styles.findall(W + "style")
        self._styles = {style.get(W + "styleId"): style for style in found}
        defaults = (one for one in found if one.get(W + "type") == "paragraph" and one.get(W + "default") in ("1", "true"))
        self._default_style = next((one.get(W + "styleId") for one in defaults), None)
        self._defaults = {} if styles is None else self._own(styles.find(f"{W}docDefaults/{W}rPrDefault/{W}rPr"))

    def runs(self, paragraph):
        owners = (W + "p", W + "del", W + "moveFrom")
        return [run for run in paragraph.iter(W + "r") if next(run.iterancestors(*owners)) is paragraph]

    def text(self, run):
        return "".join(map(self._text_of, run))

    def _text_of(self, child):
        return child.text or "" if child.tag == W + "t" else self.CHARACTERS.get(child.tag, "")

    def split(self, run, offset):
        right = copy.deepcopy(run)
        for child, twin in zip(list(run), list(right)):
            text = self._text_of(child)
            if 0 < offset < len(text):
                self._fill(child, text[:offset])
                self._fill(twin, text[offset:])
            elif child.tag != W + "rPr":
                right.remove(twin) if offset > 0 else run.remove(child)
            offset -= len(text)
        run.addnext(right)

    def set_text(self, run, text):
        """Pictures, note marks and field marks in the run stay. Returns the runs that hold the text."""
        old = [child for child in run if self._text_of(child)]
        for piece in filter(None, re.split(r"([\t\n])", text)):
            child = run.makeelement({"\t": W + "tab", "\n": W + "br"}.get(piece, W + "t"))
            old[0].addprevious(self._fill(child, piece) if child.tag == W + "t" else child)
        for child in old:
            run.remove(child)
        if all(child.tag == W + "rPr" for child in run):
            run.getparent().remove(run)
        return [run] if text else []

    def _fill(self, element, text):
        element.text = text
        element.set("{http://www.w3.org/XML/1998/namespace}space", "preserve")
        return element

    def apply(self, run, wanted):
        if run.find(W + "rPr") is None:
            run.insert(0, run.makeelement(W + "rPr"))
        for name, value in wanted.items():
            tag, setting = {
                "underline": ("u", "single" if value else "none"),
                "size": ("sz", name == "size" and round(value * 2)),
                "font": ("rFonts", value),
                **{known: (tag, int(value is True)) for tag, known in self.SWITCHES.items()},
            }.get(name, (name, value))
            names = ("ascii", "hAnsi", "cs") if name == "font" else ("val",)
            put(run.find(W + "rPr"), W + tag, self.ORDER, **{W + one: str(setting) for one in names})

    def paragraph_format(self, paragraph):
        return properties(paragraph.find(W + "pPr"), without=("rPr", "pPrChange"))

    def format(self, paragraph, run):
        direct = self._own(run.find(W + "rPr"))
        style = self.paragraph_format(paragraph).get("pStyle", self._default_style)
        outer, inner = self._style(style), self._style(direct.get("rStyle"))
        # Set in both the paragraph's and the run's style, a switch cancels itself out.
        toggled = {name: False for name in self.SWITCHES.values() if outer.get(name) and inner.get(name)}
        merged = {**self._defaults, **outer, **inner, **toggled, **direct}
        return {name: value for name, value in merged.items() if value is not False}

    def _style(self, key, seen=()):
        style = self._styles.get(key)
        if style is None or key in seen:
            return {}
        return {**self._style(properties(style).get("basedOn"), (*seen, key)), **self._own(style.find(W + "rPr"))}

    def _own(self, element):
        found = {}
        for name, value in properties(element, without=("lang", "noProof", "rPrChange", "bCs", "iCs", "szCs")).items():
            if name in self.SWITCHES:
                found[self.SWITCHES[name]] = value not in ("0", "false", "off")
            elif name == "u":
                found["underline"] = {"single": True, "none": False}.get(str(field_of(value, "val")), value)
            elif name == "sz" and str(value).isdigit():
                found["size"] = int(value) / 2
            elif name == "rFonts":
                if font := isinstance(value, dict) and (value.get("asciiTheme") or value.get("ascii")):
                    found["font"] = font
            else:
                found[name] = value != "none" and (field_of(value, "val") if name == "color" else value)
        return found


class SlideText:
    FILLS = ["noFill", "solidFill", "gradFill", "blipFill", "pattFill", "grpFill"]
    ORDER = ["ln", *FILLS, *"effectLst effectDag highlight uLnTx uLn uFillTx uFill latin ea cs sym".split()]
    ORDER += ["hlinkClick", "hlinkMouseOver", "rtl", "extLst"]
    # The attribute, and its values for on and off.
    SWITCHES = {
        "bold": ("b", "1", "0"),
        "italic": ("i", "1", "0"),
        "underline": ("u", "sng", "none"),
        "strike": ("strike", "sngStrike", "noStrike"),
    }

    def runs(self, paragraph):
        return list(paragraph.iterchildren(A + "r", A + "br", A + "fld"))

    def text(self, run):
        return "\v" if run.tag == A + "br" else run.findtext(A + "t") or ""

    def split(self, run, offset):
        self._refuse_field(run)
        text, right = self.text(run), copy.deepcopy(run)
        run.find(A + "t").text, right.find(A + "t").text = text[:offset], text[offset:]
        run.addnext(right)

    def set_text(self, run, text):
        self._refuse_field(run)
        made = self.new_runs(run, run.find(A + "rPr"), text)
        for one in made:
            run.addprevious(one)
        run.getparent().remove(run)
        return made

    def new_runs(self, near, look, text):
        made = []
        for piece in filter(None, re.split(r"([\v\n])", text)):
            run = near.makeelement(A + ("br" if piece in "\v\n" else "r"))
            if look is not None:
                run.append(copy.deepcopy(look))
                run[0].tag = A + "rPr"
            if run.tag == A + "r":
                run.append(near.makeelement(A + "t"))
                run[-1].text = piece
            made.append(run)
        return made

    def _refuse_field(self, run):
        if run.tag == A + "fld":
            raise Failure("field_text", "That text is a field, such as a slide number, which PowerPoint fills in.")

    def apply(self, run, wanted):
        if run.find(A + "rPr") is None:
            run.insert(0, run.makeelement(A + "rPr"))
        look = run.find(A + "rPr")
        for name, value in wanted.items():
            if name in self.SWITCHES:
                attribute, on, off = self.SWITCHES[name]
                look.set(attribute, on if value else off)
            elif name == "size":
                look.set("sz", str(round(value * 100)))
            elif name == "font":
                put(look, A + "latin", self.ORDER, typeface=value)
            else:
                tags, color = (self.FILLS, value) if name == "color" else (["highlight"], HIGHLIGHTS[value])
                for old in [child for child in look if local(child.tag) in tags]:
                    look.remove(old)
                if color:
                    holder = put(look, A + ("solidFill" if name == "color" else "highlight"), self.ORDER)
                    holder.append(look.makeelement(A + "srgbClr", val=color))

    def paragraph_format(self, paragraph):
        return properties(paragraph.find(A + "pPr"))

    def format(self, paragraph, run):
        """What the run sets itself. The rest comes from the layout and the master."""
        found = properties(run.find(A + "rPr"), without=("lang", "altLang", "dirty", "err", "smtClean"))
        for name, (attribute, on, off) in self.SWITCHES.items():
            if (value := found.pop(attribute, None)) is not None:
                found[name] = {on: True, off: False, "true": True, "false": False}.get(value, value)
        if "sz" in found:
            found["size"] = int(found.pop("sz")) / 100
        for tag, name, field in (("latin", "font", "typeface"), ("solidFill", "color", "srgbClr")):
            if tag in found:
                found[name] = field_of(found.pop(tag), field)
        return found


@dataclass
class Target:
    """What an edit can name: a paragraph of a document, or a shape or table cell of a slide."""

    about: dict
    part: str
    paragraphs: list
    dialect: object

    def text_of(self, paragraph):
        return "".join(map(self.dialect.text, self.dialect.runs(paragraph)))

    @property
    def text(self):
        return "\n".join(map(self.text_of, self.paragraphs))

    def spans(self, paragraph):
        """The paragraph's text in pieces of equal formatting."""
        spans = []
        for run in filter(self.dialect.text, self.dialect.runs(paragraph)):
            look = self.dialect.format(paragraph, run)
            if not spans or spans[-1]["format"] != look:
                spans.append({"text": "", "format": look})
            spans[-1]["text"] += self.dialect.text(run)
        return spans

    def listing(self):
        details = [{"paragraph": self.dialect.paragraph_format(one), "runs": self.spans(one)} for one in self.paragraphs]
        is_word = isinstance(self.dialect, WordText)
        return {**self.about, "text": self.text, **(details[0] if is_word else {"paragraphs": details})}

    def isolate(self, paragraph, start, end):
        """Splits runs at both offsets, and returns the runs between them."""

        def placed():
            position = 0
            for run in self.dialect.runs(paragraph):
                yield run, position, (position := position + len(self.dialect.text(run)))

        for cut in (start, end):
            for run, first, last in list(placed()):
                if first < cut < last:
                    self.dialect.split(run, cut - first)
        return [run for run, first, last in placed() if start <= first < last <= end]


def document_targets(package):
    main = package.main_part(W + "document")
    dialect, targets = WordText(package, main), []
    for part in [main, *sorted(set(package.related(main, "header", "footer", "footnotes", "endnotes")))]:
        prefix = "" if part == main else f"{Path(part).stem}/"
        # A text box is stored twice, and readers show only the first copy.
        shown = [one for one in package.tree(part).iter(W + "p") if next(one.iterancestors(FALLBACK), None) is None]
        for number, paragraph in enumerate(shown, 1):
            holder = next(paragraph.iterancestors(W + "tc", W + "txbxContent"), None)
            place = {} if holder is None else {"in": "table" if holder.tag == W + "tc" else "text box"}
            targets.append(Target({"id": f"{prefix}p{number}", **place}, part, [paragraph], dialect))
    return targets


def presentation_targets(package):
    dialect, targets = SlideText(), []

    def add(part, key, body, **about):
        if body is not None:
            targets.append(Target({"id": key, **about}, part, body.findall(A + "p"), dialect))

    for slide, (_, part) in enumerate(package.listed(package.main_part(P + "presentation"), P + "sldId"), 1):
        for shape in package.tree(part).iter(P + "sp", P + "graphicFrame"):
            if next(shape.iterancestors(FALLBACK), None) is not None:
                continue
            identity, placeholder = shape.find(f"*/{P}cNvPr"), shape.find(f"*/{P}nvPr/{P}ph")
            key, about = f"s{slide}/{identity.get('id')}", {"slide": slide, "name": identity.get("name", "")}
            kind = "shape" if placeholder is None else placeholder.get("type", "body")
            add(part, key, shape.find(P + "txBody"), **about, type=kind)
            for row, cells in enumerate(shape.iter(A + "tr"), 1):
                for column, cell in enumerate(cells.iterchildren(A + "tc"), 1):
                    add(part, f"{key}/r{row}c{column}", cell.find(A + "txBody"), **about, type="cell")
        for notes in package.related(part, "notesSlide"):
            for body in package.tree(notes).iterfind(f".//{P}ph[@type='body']/../../../{P}txBody"):
                add(notes, f"s{slide}/notes", body, slide=slide, name="Notes", type="notes")
    return targets


def list_targets(find_targets, file, output):
    package = Package(file)
    listing = {"source_sha256": package.digest(), "targets": [one.listing() for one in find_targets(package)]}
    saved = write_new(output, json.dumps(listing, ensure_ascii=False, indent=1).encode())
    return {"ok": True, "output": saved, "source_sha256": listing["source_sha256"], "targets": len(listing["targets"])}


# Edits

EDIT_FIELDS = {"id": str, "type": str, "text": str, "new_text": str, "find": str, "replace": str, "format": dict}
EDIT_FIELDS["occurrence"] = (int, str)


def read_patch(name):
    try:
        patch = json.loads(existing_file(name).read_text("utf-8-sig"))
    except ValueError as error:
        raise Failure("invalid_patch", f"The patch is not JSON: {error}") from None
    if not (isinstance(patch, dict) and isinstance(patch.get("edits"), list) and patch["edits"]):
        raise Failure("invalid_patch", 'The patch must be an object with a list "edits" that is not empty.')
    return patch


def check_edit(edit, targets, takes_whole_texts):
    """Returns the targets that the edit may touch."""
    if not isinstance(edit, dict):
        raise Failure("invalid_patch", "An edit must be an object.")
    wrong = [name for name, value in edit.items() if not isinstance(value, EDIT_FIELDS.get(name, ()))]
    wrong = wrong or [name for name, value in edit.get("format", {}).items() if not FORMAT_RULES.get(name, lambda _: 0)(value)]
    if wrong:
        raise Failure("invalid_patch", f"Unknown, or of the wrong form: {', '.join(wrong)}.")
    if "new_text" in edit:
        if not takes_whole_texts or set(edit) != {"id", "type", "text", "new_text"}:
            raise Failure("invalid_patch", "new_text is for presentations, and goes with exactly id, type and text.")
    elif not edit.get("find") or not ("replace" in edit or edit.get("format")):
        raise Failure("invalid_patch", "An edit needs find, and replace or format.")
    if "id" not in edit:
        return targets
    named = [target for target in targets if target.about["id"] == edit["id"]]
    if len(named) != 1:
        raise Failure("target_not_found", f"{len(named)} targets have the id {edit['id']}. Inspect the file again.")
    actual = {"type": named[0].about.get("type"), "text": named[0].text}
    if any(edit.get(name, value) != value for name, value in actual.items()):
        raise Failure("target_changed", f"{edit['id']} has another type or text.", actual_text=actual["text"][:300])
    return named


def edit_found_text(edit, targets):
    """Returns the targets that changed, one for each match."""
    pattern = re.compile(re.escape(edit["find"]))
    matches = [
        (target, paragraph, match)
        for target in targets
        for paragraph in target.paragraphs
        for match in pattern.finditer(target.text_of(paragraph))
    ]
    occurrence, where = edit.get("occurrence"), [target.about["id"] for target, _, _ in matches[:10]]
    if not matches:
        raise Failure("text_not_found", "The text to find does not stand in any one paragraph. It must match exactly.")
    if occurrence is None and len(matches) > 1:
        raise Failure("text_ambiguous", f"The text stands {len(matches)} times. Give id or occurrence.", found_in=where)
    if occurrence not in (None, "all"):
        if occurrence not in range(1, len(matches) + 1):
            raise Failure("invalid_patch", f'occurrence must be "all" or a number from 1 to {len(matches)}.')
        matches = [matches[occurrence - 1]]
    # From the end, so that the offsets of the earlier matches stay true.
    for target, paragraph, match in reversed(matches):
        runs = target.isolate(paragraph, *match.span())
        if "replace" in edit:
            for run in runs[1:]:
                target.dialect.set_text(run, "")
            runs = target.dialect.set_text(runs[0], edit["replace"])
        for run in runs if edit.get("format") else []:
            target.dialect.apply(run, edit["format"])
    return [target for target, _, _ in matches]


def replace_whole_text(target, text):
    """Each new line looks like the old one in its place, or like the last old one."""
    old, made = target.paragraphs, []
    for index, line in enumerate(text.split("\n")):
        model = old[min(index, len(old) - 1)]
        paragraph = copy.deepcopy(model)
        if line != target.text_of(model):
            runs, end = target.dialect.runs(paragraph), paragraph.find(A + "endParaRPr")
            look = runs[0].find(A + "rPr") if runs else end
            for run in runs:
                paragraph.remove(run)
            for run in target.dialect.new_runs(paragraph, look, line):
                paragraph.append(run) if end is None else end.addprevious(run)
        old[0].addprevious(paragraph)
        made.append(paragraph)
    for paragraph in old:
        paragraph.getparent().remove(paragraph)
    target.paragraphs = made
    return [target]


def edit_file(find_targets, file, patch, output):
    package, patch = Package(file), read_patch(patch)
    targets, is_presentation = find_targets(package), find_targets is presentation_targets
    if patch.get("source_sha256", None if is_presentation else package.digest()) != package.digest():
        raise Failure("source_changed", "source_sha256 is missing or is not this file's. Inspect the file again.")
    number, scopes, changed = 0, [], []
    try:
        # All are checked against the file as it was inspected, before the first is applied.
        for number, edit in enumerate(patch["edits"], 1):
            scopes.append(check_edit(edit, targets, is_presentation))
        for number, (edit, scope) in enumerate(zip(patch["edits"], scopes), 1):
            changed += replace_whole_text(scope[0], edit["new_text"]) if "new_text" in edit else edit_found_text(edit, scope)
    except Failure as failure:
        failure.result["edit"] = number
        raise
    package.changed.update(target.part for target in changed)
    ids = list(dict.fromkeys(target.about["id"] for target in changed))
    return {"ok": True, "output": package.save_as(output), "changes": len(changed), "changed_targets": ids[:50]}


# Comparisons


def changed_fields(before, after):
    names = [name for name in {**before, **after} if before.get(name) != after.get(name)]
    return {name: {"before": before.get(name), "after": after.get(name)} for name in names}


def paragraph_differences(first, second):
    """Each side is a target and one of its paragraphs."""
    (old_target, old), (new_target, new) = first, second
    key, before, after = {"id": new_target.about["id"]}, old_target.text_of(old), new_target.text_of(new)
    if before != after:
        yield {**key, "kind": "text", "before": before, "after": after}
    if fields := changed_fields(old_target.dialect.paragraph_format(old), new_target.dialect.paragraph_format(new)):
        yield {**key, "kind": "paragraph_format", "changes": fields}
    old_looks, new_looks = (
        [span["format"] for span in target.spans(paragraph) for _ in span["text"]] for target, paragraph in (first, second)
    )
    # New words are held against the first character that they replace, or against the one before them.
    old_words, new_words = (re.findall(r"\w+|\W", text) for text in (before, after))
    twins = []
    for kind, a, _, c, d in difflib.SequenceMatcher(None, old_words, new_words, autojunk=False).get_opcodes():
        start, length = len("".join(old_words[:a])), len("".join(new_words[c:d]))
        twins += range(start, start + length) if kind == "equal" else [max(0, start - (kind == "insert"))] * length
    pieces = []
    for character, look, twin in zip(after, new_looks, twins):
        fields = changed_fields(old_looks[twin] if old_looks else {}, look)
        if not pieces or pieces[-1]["changes"] != fields:
            pieces.append({**key, "kind": "format", "text": "", "changes": fields})
        pieces[-1]["text"] += character
    yield from (piece for piece in pieces if piece["changes"])


def compare_files(find_targets, first, second, offset=0, limit=100):
    packages, differences = (Package(first), Package(second)), []
    old, new = ([(target, one) for target in find_targets(package) for one in target.paragraphs] for package in packages)
    texts = ([target.text_of(paragraph) for target, paragraph in side] for side in (old, new))
    for _, a, b, c, d in difflib.SequenceMatcher(None, *texts, autojunk=False).get_opcodes():
        paired = min(b - a, d - c)
        for pair in zip(old[a:b], new[c:d]):
            differences += paragraph_differences(*pair)
        for kind, rest in (("removed", old[a + paired : b]), ("added", new[c + paired : d])):
            differences += ({"id": target.about["id"], "kind": kind, "text": target.text_of(one)} for target, one in rest)
    checksums = ({entry.filename: entry.CRC for entry in package.archive.infolist()} for package in packages)
    parts = sorted(changed_fields(*checksums))
    counts = {"differences": len(differences), "changed_parts": len(parts)}
    return {"ok": True, "counts": counts, **paged({"differences": differences, "changed_parts": parts}, offset, limit)}


# For scripts

MARKDOWN_MARKS = {"**": "bold", "*": "italic", "~~": "strike", "<u>": "underline", "</u>": "underline"}


def add_markdown_runs(paragraph, text):
    r"""Appends text with *italic*, **bold**, <u>underline</u> and ~~strikethrough~~ as runs, and returns them.

    Takes a paragraph of python-docx or python-pptx. \* is an asterisk; a mark that is never closed stays text.
    """
    pieces, active, runs = re.split(r"(\\[*~<\\]|\*\*|\*|~~|</?u>)", text), set(), []
    for index, piece in enumerate(pieces):
        name, closer = MARKDOWN_MARKS.get(piece), "</u>" if piece == "<u>" else piece
        if name in active and piece != "<u>":
            active.remove(name)
        elif name and piece != "</u>" and closer in pieces[index + 1 :] and not pieces[index + 1][:1].isspace():
            active.add(name)
        elif piece:
            run = paragraph.add_run()
            run.text = piece[1:] if index % 2 and piece[0] == "\\" else piece
            for mark in active:
                if mark == "strike" and run._r.tag == A + "r":
                    # python-pptx has no property for it.
                    SlideText().apply(run._r, {mark: True})
                else:
                    setattr(run.font, mark, True)
            runs.append(run)
    return runs


# zoom


def zoom(file, region):
    source = existing_file(file)
    try:
        left, top, right, bottom = map(float, region.split(","))
        if not (0 <= left < right <= 1 and 0 <= top < bottom <= 1):
            raise ValueError
    except ValueError:
        raise Failure("invalid_region", "The region must be four fractions: left, top, right, bottom.") from None
    images = need("PIL.Image")
    with open(source, "rb") as stream:
        is_pdf = stream.read(5) == b"%PDF-"
    if is_pdf:
        page = need("pypdfium2").PdfDocument(str(source))[0]
        width, height = page.get_size()
        margins = (left * width, (1 - bottom) * height, (1 - right) * width, top * height)
        scale = ZOOM_SIDE / max((right - left) * width, (bottom - top) * height)
        image = page.render(scale=scale, crop=margins).to_pil()
    else:
        image = need("PIL.ImageOps").exif_transpose(images.open(source))
        x, y = int(left * image.width), int(top * image.height)
        image = image.crop((x, y, max(x + 1, round(right * image.width)), max(y + 1, round(bottom * image.height))))
    image, scale = image.convert("RGBA"), ZOOM_SIDE / max(image.size)
    image = image.resize([max(1, round(side * scale)) for side in image.size], images.Resampling.LANCZOS)
    output = io.BytesIO()
    images.alpha_composite(images.new("RGBA", image.size, "white"), image).convert("RGB").save(output, "JPEG", quality=88)
    return {"data": base64.b64encode(output.getvalue()).decode()}


# The command line


class Parser(argparse.ArgumentParser):
    def error(self, message):
        raise Failure("invalid_arguments", message, usage=self.format_usage().strip())


def bounded(least, most):
    def whole_number(text):
        if not least <= int(text) <= most:
            raise argparse.ArgumentTypeError(f"must be from {least} to {most}")
        return int(text)

    return whole_number


def command_line():
    options = {"--offset": {"type": bounded(0, 10**9)}, "--limit": {"type": bounded(1, 100)}, "--soffice": {}}
    commands = {
        "check": (check, "--soffice"),
        "inspect": (inspect, "name --offset --limit"),
        "render": (render, "file --output-dir --soffice"),
        "recalc": (recalc, "file --output-dir --soffice --offset --limit"),
        "install-libreoffice": (install_libreoffice, "--soffice"),
        "zoom": (zoom, "file --region"),
    }
    for kind, targets in (("docx", document_targets), ("pptx", presentation_targets)):
        for verb, function, words in (
            ("inspect", list_targets, "file --output"),
            ("edit", edit_file, "file --patch --output"),
            ("compare", compare_files, "first second --offset --limit"),
        ):
            commands[f"{kind}-{verb}"] = (functools.partial(function, targets), words)
    parser = Parser(prog="python -I -B -m ostrel_office")
    choices = parser.add_subparsers(required=True, metavar="|".join(commands))
    for name, (function, words) in commands.items():
        command = choices.add_parser(name, argument_default=argparse.SUPPRESS)
        command.set_defaults(function=function)
        for word in words.split():
            command.add_argument(word, **options.get(word, {"required": True} if word[0] == "-" else {}))
    return parser


def main():
    # A stopped command must unwind, or LibreOffice would outlive it in its own session.
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(143))
    try:
        arguments = vars(command_line().parse_args())
        result = arguments.pop("function")(**arguments)
    except Failure as failure:
        result = failure.result
    except Exception as error:
        result = Failure("failed", f"{type(error).__name__}: {error}"[:MAX_DIAGNOSTIC_LENGTH]).result
    # As bytes: in isolated mode Python ignores PYTHONIOENCODING.
    sys.stdout.buffer.write(json.dumps(result, ensure_ascii=False).encode(errors="replace") + b"\n")
    return 0 if result.get("ok", True) else 1


if __name__ == "__main__":
    sys.exit(main())
