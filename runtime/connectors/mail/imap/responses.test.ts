import type { Socket } from 'node:net';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { ImapLineReader } from '../wire/line-reader.ts';
import { classifyResponse } from './classify-response.ts';
import { decodeFolderName, encodeFolderName, imapString } from './imap-strings.ts';
import { parseImapList } from './parse-list.ts';
import { readResponse } from './read-response.ts';

function readerOf(...pieces: string[]) {
  const stream = new PassThrough();
  for (const piece of pieces) stream.write(piece, 'latin1');
  stream.end();
  return new ImapLineReader(stream as unknown as Socket);
}

test('a response is read whole, however it was cut on its way', async () => {
  const text = '* 3 FETCH (UID 17 FLAGS (\\Seen) BODY[] {5}\r\na)\r\n" X {0}\r\n)\r\n* 4 EXISTS\r\nrest';
  for (const pieces of [[text], [...text]]) {
    const reader = readerOf(...pieces);
    const response = classifyResponse(await readResponse(reader));
    if (response.kind !== 'untagged') throw new Error(response.kind);
    const values = ['UID', '17', 'FLAGS', ['\\Seen'], 'BODY[]', Buffer.from('a)\r\n"'), 'X', Buffer.alloc(0)];
    expect(response).toMatchObject({ type: 'FETCH', num: 3, values: [values] });
    expect(await readResponse(reader)).toEqual(['* 4 EXISTS']);
    await expect(reader.line()).rejects.toThrow('closed');
  }
});

test('nothing fills the memory without end', async () => {
  await expect(readResponse(readerOf('* X {50331649}\r\n'))).rejects.toThrow('literal too large');
  await expect(readerOf('x'.repeat(9 * 2 ** 20)).line()).rejects.toThrow('line too long');
  await expect(readResponse(readerOf('{0}\r\n'.repeat(50_000)))).rejects.toThrow('response too large');
});

test.each<[string, unknown]>([
  ['BODY[HEADER.FIELDS (FROM TO)] nil "NIL" Nil', ['BODY[HEADER.FIELDS (FROM TO)]', null, 'NIL', null]],
  ['"a \\"b\\\\" ("open', ['a "b\\', ['open']]],
  ['(a (b', [['a', ['b']]]],
  [') a) b', ['a', 'b']],
  ['{5} ~x [a', ['{5}', '~x', '[a']],
  ['"end\\', ['end']],
])('values of %s', (line, values) => {
  expect(parseImapList([line])).toEqual(values);
});

test('lists deeper than 64 levels are flattened', () => {
  const depthOf = (value: unknown): number => (Array.isArray(value) ? 1 + Math.max(0, ...value.map(depthOf)) : 0);
  const values = parseImapList([`${'('.repeat(100_000)}a${')'.repeat(100_000)}`]);
  expect(depthOf(values)).toBe(66);
  expect(JSON.stringify(values).replace(/[[\],]/g, '')).toBe('"a"');
});

test.each([
  ['* OK [UIDVALIDITY 3857529045] UIDs valid', { type: 'OK', code: 'UIDVALIDITY 3857529045', text: 'UIDs valid' }],
  ['T1 no [ALERT] Closed', { tag: 'T1', status: 'NO', code: 'ALERT', text: 'Closed' }],
  ['T1 what', { tag: 'T1', status: 'BAD', text: '' }],
  ['* CAPABILITY IMAP4rev1  IDLE', { values: ['IMAP4rev1', 'IDLE'] }],
  ['* ???', { type: '', values: [] }],
  ['+ idling ', { kind: 'cont', text: 'idling' }],
])('%s', (line, response) => {
  expect(classifyResponse([line])).toMatchObject(response);
});

test('texts cannot leave their argument', () => {
  expect(imapString('a"b\\c')).toBe('"a\\"b\\\\c"');
  expect(String(imapString('x"\r\nT9 DELETE INBOX'))).toBe('x" T9 DELETE INBOX');
  expect(imapString('Müller')).toHaveLength(7);
});

test.each([
  ['Entwürfe', 'Entw&APw-rfe'],
  ['A&B', 'A&-B'],
  ['日本語/台北', '&ZeVnLIqe-/&U,BTFw-'],
  ['📫', '&2D3c6w-'],
])('the folder %s', (name, wire) => {
  expect([encodeFolderName(name), decodeFolderName(wire)]).toEqual([wire, name]);
});
