#!/bin/sh
# Makes the samples of this folder anew. Needs ffmpeg, Chromium, qpdf and LibreOffice.
# The judges were ffprobe (1 s each, 48 × 32) and pdftotext; their answers stand in the tests.
set -e
work=$(mktemp -d)
sound() { ffmpeg -v error -y -f lavfi -i sine=d=1:r=16000 "$@"; }
film() { ffmpeg -v error -y -f lavfi -i testsrc=d=1:s=48x32:r=5 "$@"; }
picture() { film -frames:v 1 "$@"; }
office() { soffice --headless "-env:UserInstallation=file://$work" "$@" >/dev/null; }

for type in mp3 ogg opus flac m4a webm mp4; do sound -b:a 16k "sound.$type"; done
sound -ar 8000 -c:a pcm_u8 sound.wav
sound -write_xing 0 plain.mp3
sound -b:a 16k -live 1 live.webm
for type in mp4 mov webm; do film "film.$type"; done
# What phones record, and Chromium plays the sound of.
film -f lavfi -i sine=d=1:r=16000 -c:v libx265 -tag:v hvc1 -x265-params log-level=none:info=0 phone.mp4
for type in png jpg gif webp; do picture "picture.$type"; done
picture -lossless 1 lossless.webp

cat >"$work/letter.html" <<'END'
<meta charset="utf-8"><h2>Office lease</h2><p>The rent is 900 €.</p><ol><li>Pay monthly</li></ol>
<table><tr><td>Room</td><td>a|b</td></tr></table>
END
printf 'Item,Count,Paid\nDesk,,TRUE\nLamp,2.5,\n' >"$work/sheet.csv"
printf 'Day,When,Time,Length,Share,Price,Count\n2026-10-05,2026-10-05 14:30,08:15,36:05:30,12.345%%,$1234.5678,46300\n' >"$work/dates.csv"
cat >"$work/talk.fodp" <<'END'
<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0" xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" xmlns:svg="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" xmlns:presentation="urn:oasis:names:tc:opendocument:xmlns:presentation:1.0" office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.presentation">
<office:body><office:presentation><draw:page>
<draw:frame presentation:class="title" presentation:style-name="t" svg:width="9cm" svg:height="2cm"><draw:text-box><text:p>Moving in</text:p></draw:text-box></draw:frame>
<draw:frame svg:y="4cm" svg:width="9cm" svg:height="2cm"><draw:text-box><text:p>Keys on Monday</text:p></draw:text-box></draw:frame>
<presentation:notes><draw:frame presentation:class="notes" presentation:style-name="n" svg:width="9cm" svg:height="2cm"><draw:text-box><text:p>Speak slowly</text:p></draw:text-box></draw:frame></presentation:notes>
</draw:page></office:presentation></office:body></office:document>
END
office --convert-to docx --infilter='HTML (StarWriter)' "$work/letter.html"
office --convert-to xlsx --infilter=CSV:44,34,76 "$work/sheet.csv"
office --convert-to ods --infilter=CSV:44,34,76 "$work/sheet.csv"
office --convert-to xlsx --infilter=CSV:44,34,76,1,,1033,false,true "$work/dates.csv"
office --convert-to pptx "$work/talk.fodp"

chromium --headless --no-sandbox "--user-data-dir=$work/c" --no-pdf-header-footer --print-to-pdf=letter.pdf "$work/letter.html"
qpdf --encrypt pw pw 256 -- letter.pdf locked.pdf
qpdf --empty --object-streams=generate --pages letter.pdf "$(yes 1 | head -101 | paste -sd,)" -- 101-pages.pdf

# Half a tone on the left, silence on the right. From 24 bits on, ffmpeg writes the extensible header.
for codec in u8 s24le s32le f32le f64le; do
  ffmpeg -v error -y -f lavfi -i 'aevalsrc=0.5*sin(2*PI*440*t)|0:d=0.02:s=22050' -c:a "pcm_$codec" -bitexact "stereo-$codec.wav"
done
