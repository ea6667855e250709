#!/bin/sh
# Makes two-sentences.wav: speech from 1 s and from 6 s on, 8 kHz. Needs espeak-ng and sox.
set -e
cd "$(dirname "$0")"
espeak-ng -w one.wav 'The meeting is on Monday.'
espeak-ng -w two.wav 'Please bring the contract.'
sox one.wav first.wav pad 1 5 trim 0 6
sox first.wav two.wav -r 8000 -b 8 -D two-sentences.wav pad 0 0.7
rm one.wav two.wav first.wav
