"""Arithmetic and SUM. Every other formula is left to the program that opens the file."""
