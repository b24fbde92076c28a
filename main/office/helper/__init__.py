"""The Office helper: python -I -B -m ostrel_office COMMAND. Every command prints one JSON object.

Packages are imported where they are used, so that "check" runs without any of them.
"""
