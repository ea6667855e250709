import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import { ManualClock } from '../../../../tests/support/manual-clock.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { maskSecrets } from './mask-secrets.ts';
import { Redactor } from './redactor.ts';
import { RuntimeValues } from './runtime-values.ts';

const password = 'Tr0ub4dor&3 ü?>~';
const bytes = Buffer.from(password);

function redactorOf(values: Record<string, string>): Redactor {
  const redactor = new Redactor();
  for (const [id, value] of Object.entries(values)) redactor.set(id, value);
  return redactor;
}

const known = redactorOf({
  pw: password,
  card: '4111111111111111',
  pin: '4711',
  exp: '12/30',
  two: '12',
  head: 'abcdefgh',
  long: 'abcdefgh12345',
  'sec_acme-key-1': 'something else',
  acme: 'acme-key',
  note: 'ask secret://pin first',
});
known.setSetupKey('otp', 'JBSWY3DPEHPK3PXP');

test.each([
  [`a${password}b ${password}`, 'asecret://pwb secret://pw'],
  ...(['base64', 'base64url', 'hex'] as const).map((form) => [`(${bytes.toString(form)})`, '(secret://pw)']),
  [`?p=${encodeURIComponent(password)}&`, '?p=secret://pw&'],
  ['- 4111 1111\u00a01111 - 1111.', '- secret://card.'],
  ['4.1/1-1 111111111111', 'secret://card'],
  ['4111    1111 1111 1111'],
  ['4111 1111\n1111 1111'],
  ['abcdefgh12345 abcdefgh1', 'secret://long secret://head1'],
  ['key jbsw y3dp-ehpk  3PXP.', 'key secret://otp.'],
  ['PIN: 4711,\nor 4711', 'PIN: secret://pin,\nor 4711'],
  ['the pin code is "47 11"', 'the pin code is "secret://pin"'],
  ['PIN of the door 4711', 'PIN of the door ‹secret›'],
  ['PIN 4711 times', 'PIN ‹secret› times'],
  ['textbox "Expiry MM/YY" [ref=e12]: 12 / 30', 'textbox "Expiry MM/YY" [ref=e12]: secret://exp'],
  ['Kennwort:\r\n 18→  4711', 'Kennwort:\r\n 18→  secret://pin'],
  ['PIN:\n  - text: "4711"', 'PIN:\n  - text: "secret://pin"'],
  ['PIN below:\n4711'],
  ['PIN: 47110, spin: 4711'],
  ['PIN: 12'],
  ['secret://sec_acme-key-1 acme-key', 'secret://sec_acme-key-1 secret://acme'],
  ['secret://4111111111111111', 'secret://secret://card'],
  ['ask secret://pin first', 'secret://note'],
])('masks %j', (text, masked = text) => {
  expect(known.redact(text)).toBe(masked);
  expect(known.redact(masked)).toBe(masked);
});

test('a value is found in whatever an everyday program makes of the file that holds it', () => {
  const file = (before: string) => Buffer.from(`${before}pw=${password}\nnext=1`);
  const inLines = (text: string, length: number) => text.match(new RegExp(`.{1,${length}}`, 'g'))!.join('\n');
  const pairs = (text: string) => text.match(/../g)!.join(' ');
  const made: Record<string, string> = {
    ...Object.fromEntries(['', 'a', 'ab'].map((before) => [`base64 ${before}`, file(before).toString('base64')])),
    'base64 in lines': inLines(file('a').toString('base64'), 11),
    'base64 for addresses': file('ab').toString('base64url'),
    'hex in upper case': file('').toString('hex').toUpperCase(),
    'a dump': inLines(pairs(file('').toString('hex')), 24),
    'an address within one': encodeURIComponent(encodeURIComponent(String(file('')))),
    HTML: String(file('')).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;'),
    backwards: [...String(file(''))].reverse().join(''),
  };
  for (const [what, text] of Object.entries(made)) expect(known.redact(text), what).toContain('secret://pw');
});

test.each(['12345678', 'abcdefgh'])('a list of numbers is no dump of %s', (value) => {
  const numbers = Array.from({ length: 99 }, (_, at) => at + 1).join('\n');
  expect(redactorOf({ value }).redact(numbers)).toBe(numbers);
});

test('of a text that is still written, what may become a value is left out', () => {
  const written = (text: string) =>
    Array.from(text, (_, at) => known.withoutUnfinished(known.redact(text.slice(0, at + 1))));
  for (const [text, start] of [
    [`Use ${password} now`, 'Tr0u'],
    ['Card 4111 1111-1111 1111.', '4111'],
    [`Or ${bytes.toString('hex')}`, bytes.toString('hex').slice(0, 4)],
    ['Key jbsw y3dp ehpk 3pxp', 'jbsw'],
  ] as const) {
    const shown = written(text);
    expect(shown.filter((body) => body.includes(start))).toEqual([]);
    expect(shown.at(-1)).toBe(known.redact(text));
  }
  expect(written('Try this').at(-1)).toBe('Try this');
});

test('a value that two ids hold stays masked until both have dropped it', () => {
  const redactor = redactorOf({ first: password, second: password });
  const seen = [redactor.redact(password)];
  redactor.set('second', 'another value');
  seen.push(redactor.redact(password));
  redactor.remove('first');
  expect([...seen, redactor.redact(password)]).toEqual(['secret://second', 'secret://first', password]);
});

test('each of many keys with one prefix is found as itself', () => {
  const keys = Array.from({ length: 300 }, (_, n) => [`k${n}`, `sk-live-key-${n * 7919}x`] as const);
  const masked = redactorOf(Object.fromEntries(keys)).redact(keys.map(([, key]) => key).join(','));
  expect(masked).toBe(keys.map(([id]) => `secret://${id}`).join(','));
});

test("a call's output loses the values it used, also their fragments, and all of itself for a short one", () => {
  const key = 'k9QzR2mX7vB4nL8pW3sD6fH1jT5yC0';
  const used = new Map([
    ['key', key],
    ['pin', '4711'],
  ]);
  expect(maskSecrets(`${btoa(key)}, cut: ${key.slice(3, 25)}…`, used)).toBe('secret://key, cut: secret://key…');
  expect(maskSecrets('got 4711', used)).toMatch(/^\[Output withheld/);
});

test('keys that nobody stored get the mark of their kind, in mini-apps too', () => {
  const body = 'a1B2'.repeat(9);
  expect(maskSecretPatterns(`sk-ant-${body} sk_test_${body}\n\`\`\`app\nBearer ${body}\n\`\`\``)).toBe(
    '‹secret:anthropic-key› ‹secret:stripe-test›\n```app\nBearer ‹secret:bearer-token›\n```',
  );
});

test('the keys of a company that lies behind a link are masked too', async () => {
  const [dir, away] = [tempFolder(), tempFolder()];
  writeFileSync(join(away, 'runtime.json'), '{"token":"token-on-another-drive"}');
  writeFileSync(join(away, 'runtime.key'), 'key-on-another-drive');
  symlinkSync(away, join(dir, 'far'), 'junction');
  const redactor = new Redactor();
  const own = join(dir, 'own');
  const values = new RuntimeValues(redactor, { dataDir: own, companies: { dir, first: own }, now: () => 0 });
  values.refresh(true);
  await values.linkedRead();
  expect(redactor.redact('token-on-another-drive key-on-another-drive')).toBe(
    '‹secret:runtime-token› ‹secret:vault-key›',
  );
});

test("the tokens of this PC's companies are followed once a second, the last three of each", () => {
  const dir = tempFolder();
  const write = (company: string, file: string, text: string) => {
    mkdirSync(join(dir, company), { recursive: true });
    writeFileSync(join(dir, company, file), text);
  };
  const token = (n: number) => `${'t'.repeat(n)}-token-${n}`;
  write('other', 'wake.json', '{"key":{"pkcs8":"wake-key-of-other"}}');
  write('other', 'runtime.key', `${'k3Y/'.repeat(10)}abc=\n`);
  write('Not-One', 'runtime.json', '{"token":"of-no-company"}');
  write('other', 'runtime.json', JSON.stringify({ token: token(1) }));
  const clock = new ManualClock();
  const redactor = new Redactor();
  const own = join(dir, 'own');
  const values = new RuntimeValues(redactor, { dataDir: own, companies: { dir, first: own }, now: () => clock.now() });
  const hidden = (...numbers: number[]) => {
    values.refresh();
    return numbers.filter((n) => redactor.redact(token(n)) === '‹secret:runtime-token›');
  };
  for (const n of [1, 2, 3, 4, 5]) {
    write('own', 'runtime.json', JSON.stringify({ token: token(n) }));
    expect(hidden(n)).toEqual(n === 1 ? [1] : []);
    clock.advance(1000);
    expect(hidden(n)).toEqual([n]);
  }
  expect(hidden(1, 2, 3, 4, 5)).toEqual([1, 3, 4, 5]);
  expect(redactor.redact('wake-key-of-other of-no-company')).toBe('‹secret:wake-key› of-no-company');
  expect(redactor.redact(`key: ${'k3Y/'.repeat(10)}abc=`)).toBe('key: ‹secret:vault-key›');
});
