"""Byte-compiles the folders and files that the arguments name."""
import compileall
import os
import sys

for source in sys.argv[1:]:
    (compileall.compile_dir if os.path.isdir(source) else compileall.compile_file)(source, quiet=2)
