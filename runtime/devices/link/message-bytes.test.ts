import { expect, test } from 'vitest';
import { messageBytes, messageFrom } from './message-bytes.ts';

const base64 = Buffer.alloc(90_000, 'Ünï').toString('base64');

test.each<[string, unknown]>([
  ['a piece of a file', { id: 7, result: { data: base64, size: 90_000 } }],
  ['one with words beside it', { id: 7, result: { data: base64, size: 1, data2: '""', name: 'Übersicht "data":""' } }],
  ['a long text that JSON has to escape', { id: 7, result: { data: `${base64}"\n\\` } }],
  ['a long text beyond ASCII', { id: 7, result: { data: `${base64}\u0141` } }],
  ['a piece in another place', { id: 7, result: { size: 1, data: base64 } }],
  ['a piece beside an error', { id: 7, result: { data: base64 }, error: { code: 'x' } }],
  ['a call', { id: 7, method: 'sync.units', params: { data: base64 } }],
])('%s goes as its JSON, and comes back whole', (_, message) => {
  const bytes = Buffer.concat(messageBytes(message));
  expect(JSON.parse(Buffer.from(bytes).toString())).toEqual(message);
  expect(messageFrom(bytes, () => 100)).toEqual(message);
});

test('the bytes of a file go as they are to who asks for them', () => {
  const message = { id: 7, result: { size: 90_000, data: Buffer.alloc(90_000, '"Ünï') } };
  const bytes = Buffer.concat(messageBytes(message));
  expect(bytes.length).toBeLessThan(90_100);
  expect(messageFrom(bytes, () => 100)).toEqual(message);
  for (const end of [1, 4, 20]) expect(() => messageFrom(bytes.subarray(0, end), () => 100)).toThrow();
});

test.each([
  ['a key that only ends like it', `{"x\\"result":{"data":"${base64}"}}`],
  ['a second text of the same name', `{"result":{"data":"${base64}","data":"last"}}`],
])('%s is read as JSON reads it', (_, json) => {
  expect(messageFrom(Buffer.from(json), () => 100)).toEqual(JSON.parse(json));
});
