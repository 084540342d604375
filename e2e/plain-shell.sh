#!/bin/sh
# What a developer keeps in .bashrc may take a minute.
exec bash --norc "$@"
