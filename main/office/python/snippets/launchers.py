"""Makes a launcher for each console script of the packages in a folder (the first argument).

They go into the running environment. With a second argument they go into that folder instead, and
run whichever "python.exe" lies beside them.
"""
import sys
import sysconfig
from importlib.metadata import distributions

from pip._vendor.distlib.scripts import ScriptMaker

is_relative = len(sys.argv) > 2
maker = ScriptMaker(None, sys.argv[2] if is_relative else sysconfig.get_path("scripts"))
maker.executable = "python.exe" if is_relative else sys.executable
# The maker takes a given executable as it stands, and "Application Support" has a space.
if " " in maker.executable:
    maker.executable = f'"{maker.executable}"'
maker.clobber = True
maker.variants = {""}
for distribution in distributions(path=[sys.argv[1]]):
    for entry in distribution.entry_points:
        if entry.group == "console_scripts":
            maker.make(f"{entry.name} = {entry.value}")
