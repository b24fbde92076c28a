"""Reads and saves Office Open XML packages, within bounds."""
import copy
import hashlib
import io
import posixpath
import re
import urllib.parse
import zipfile

from .results import Failure, existing_file, need, write_new

MAX_ENTRIES = 10_000
MAX_UNPACKED_BYTES = 2 * 1024**3
MAX_TREE_BYTES = 64 * 1024**2
MAX_TREE_ELEMENTS = 2_000_000

W = "{http://schemas.openxmlformats.org/wordprocessingml/2006/main}"
A = "{http://schemas.openxmlformats.org/drawingml/2006/main}"
P = "{http://schemas.openxmlformats.org/presentationml/2006/main}"
CHOICE = "{http://schemas.openxmlformats.org/markup-compatibility/2006}Choice"
FALLBACK = "{http://schemas.openxmlformats.org/markup-compatibility/2006}Fallback"
SAFE_XML = {"resolve_entities": False, "no_network": True, "load_dtd": False}


def local(name):
    return name.rpartition("}")[2] if isinstance(name, str) else ""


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
