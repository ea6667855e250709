import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { commandWords } from './command-words.ts';

const bill = 'ab'.repeat(32);

test.runIf(process.platform !== 'win32').each([
  ['rm *.jpg', 'delete for good 3 files in Photos'],
  ['rm -r Photos/../../Photos/Old', 'delete for good the folder "Old" with all in it in Photos'],
  ['mv a.jpg b.jpg', 'rename "a.jpg" to "b.jpg" in Photos (this replaces 1 file for good)'],
  ['mv -n a.jpg b.jpg 2>/dev/null', 'rename "a.jpg" to "b.jpg" in Photos'],
  ['mv *.jpg Old/; ls Old', 'move 3 files from Photos into Photos/Old'],
  ['mkdir -p ~/Bills && cp "$HOME/Photos/a.jpg" ~/Bills/', 'copy "a.jpg" from Photos into Bills'],
  ['n=1; for f in *.jpg; do mv -n "$f" "Kitchen $n.jpg"; n=$((n+1)); done; ls', 'rename 3 files in Photos'],
  [
    'for f in *.jpg; do d=$(date -r "$f" +%F); mkdir -p "$d"; mv "$f" "$d/$(date -r "$f" +%H-%M).jpg"; done; ls -R | head -n 9',
    'move 3 files from Photos into folders in Photos (this replaces files of the same name for good)',
  ],
  [`d=Old; for f in ?.jpg; do mv -n "$f" "$d/\${f%.jpg}.JPG"; done`, 'move 3 files from Photos into Photos/Old'],
  ['for f in ?.jpg; do mv "$f" x; done', 'rename 3 files in Photos (this replaces files of the same name for good)'],
  ['ls -l --time-style=long-iso *.jpg | sort -k 6', 'look into Photos'],
  ['md5sum * | sort', 'read 5 files and folders in Photos'],
  ["find Old -name '*.jpg' | wc -l; stat -c '%y %n' a.jpg", 'look into Photos/Old and look into Photos'],
  [`cp BLOBS/ab/ab/${bill} ~/May.pdf`, 'copy "Bill.pdf" into the home folder as "May.pdf"'],
  ['curl -sLo offer.pdf https://shop.example/o', 'download "offer.pdf" from shop.example into Photos'],
  ['cat notes.txt && rm a.jpg', 'read "notes.txt" in Photos and delete for good "a.jpg" in Photos'],
  ['ls ~ Old && rm a.jpg', 'look into the home folder, look into Photos/Old and delete for good "a.jpg" in Photos'],
  // Whatever does more than its words would say has none.
  ...[
    'rm *.jpg; sh x.sh',
    'rm $(cat list)',
    'rm {a,b}.jpg',
    'cat a.jpg | sh',
    'cat a.jpg > b.jpg',
    'sudo rm a.jpg',
    'd=/x; rm "$d"/*; d=/y',
    'd="a /x"; rm $d',
    'd=b; d=..; mv a.jpg "$d/"',
    'x=$(date +%F); rm "$x.jpg"',
    'mv a.jpg "$(cat b)"',
    'mv a.jpg "$(date +..)/"',
    'find . -delete',
    'ls | sort -o a.jpg',
    'ls | grep -r x',
    'PATH=/x; rm a.jpg',
    'PATH=/x rm a.jpg',
    'rm() { sh x.sh; }; rm a.jpg',
    'mv -t Old a.jpg',
    'cp --parents ../Photos/a.jpg Old',
    'rmdir -p Old',
    'curl -o b.jpg file:///etc/hosts',
    'cp a.jpg "$x"',

    'curl -d @a.jpg -o b https://shop.example',
    'curl https://shop.example',
    'cd "$x" && rm *.jpg',
    'rm a.jpg\nsh x',
  ].map((command): [string, string] => [command, '']),
])('%s: %s', (command, words) => {
  const home = tempFolder();
  const blobs = join(home, 'data', 'blobs');
  mkdirSync(join(home, 'Photos', 'Old'), { recursive: true });
  for (const name of ['a.jpg', 'b.jpg', 'c.jpg', 'notes.txt']) writeFileSync(join(home, 'Photos', name), 'x');
  const places = {
    outside: emptyMachine(home),
    paths: { blobs, workspace: join(home, 'data', 'workspace') },
    files: { get: (id: string) => (id === bill ? { name: 'Bill.pdf' } : undefined) },
  };
  const said = commandWords(places as never, command.replace('BLOBS', blobs), join(home, 'Photos'));
  expect(said ?? '').toBe(words);
});
