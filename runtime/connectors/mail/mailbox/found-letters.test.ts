import { expect, test } from 'vitest';
import { classifyResponse } from '../imap/classify-response.ts';
import type { ImapChunk } from '../imap/read-response.ts';
import { readLetters } from './found-letters.ts';

async function read(...answers: ImapChunk[][]) {
  const untagged = answers.map(classifyResponse).filter((response) => response.kind === 'untagged');
  return [...(await readLetters({ command: async () => ({ untagged, text: '' }) }, [5, 6], 'FLAGS')).values()];
}

test('an envelope keeps the addresses that can be written to', async () => {
  const people = '(("Ann" NIL "ann" "x.de")(NIL NIL "group" NIL))';
  const [letter] = await read(['* 1 FETCH (UID 5 ENVELOPE ("date" {3}', Buffer.from('Hü'), ` ${people} NIL))`]);
  expect(letter?.envelope).toMatchObject({
    date: 'date',
    subject: 'Hü',
    from: [{ name: 'Ann', address: 'ann@x.de' }],
  });
});

test('a flag that changes meanwhile is told by the place of its letter, which moves when another one goes', async () => {
  const first = '* 1 FETCH (UID 5 FLAGS ())';
  const [second, change] = ['* 2 FETCH (UID 6 FLAGS ())', '* 2 FETCH (FLAGS (\\Seen))'];
  const seen = async (...lines: string[]) =>
    (await read(...lines.map((line) => [line]))).map((letter) => [letter.uid, letter.is('seen')]);
  expect(await seen(second, first, change)).toEqual([
    [5, false],
    [6, true],
  ]);
  expect(await seen(first, second, '* 1 EXPUNGE', change)).toEqual([
    [5, false],
    [6, false],
  ]);
});
