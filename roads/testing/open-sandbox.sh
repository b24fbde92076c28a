#!/bin/sh
# Takes the words of a sandbox, and starts the program behind them without one.
while [ "$1" != -- ]; do shift; done
shift
exec "$@"
