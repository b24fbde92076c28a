"""Copies the Office payload (the argument) into the running environment."""
import os
import shutil
import sys
import sysconfig

payload = sys.argv[1]
if os.path.islink(payload) or not os.path.isdir(payload):
    sys.exit("Missing signed Office payload")


def replace_file(source, target):
    # A repair must not write through a link that took a file's place.
    if os.path.lexists(target):
        os.unlink(target)
    shutil.copy2(source, target)


for entry in os.scandir(payload):
    if entry.name == "bin":
        continue
    if entry.is_symlink():
        sys.exit("Unexpected Office payload link")
    target = os.path.join(sysconfig.get_path("purelib"), entry.name)
    if entry.is_dir():
        shutil.copytree(entry.path, target, copy_function=replace_file, dirs_exist_ok=True)
    else:
        replace_file(entry.path, target)
