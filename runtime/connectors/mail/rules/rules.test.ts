import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ConnectorTransport } from '../../../../common/connectors/transports.ts';
import { holdForTest } from '../../../../tests/support/held-file.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { markAutoReply } from '../../app-tools/send-call.ts';
import { splitHeaders } from '../mime/split-headers.ts';
import { automaticReason } from './automatic-reason.ts';
import { checkContactStops, contactStopPath } from './contact-stops.ts';
import { addressParam, textParam } from './mail-params.ts';

const list = JSON.stringify([
  { status: 'DNC', addresses: ['Ann@X.de'], note: 1 },
  { status: 'DNC', organization_domains: ['müller.de', 'corp.co.uk.'] },
]);
const stopped = 'Not sent: recipient matches an explicit contact stop.';
const invalid = /^Not sent: the contact-stop list .* could not be read or is not valid/;

test.each([
  [list, ['bob@x.de', 'a@notcorp.co.uk'], undefined],
  [`\ufeff${list}`, ['bob@x.de', 'ANN@x.de'], stopped],
  [list, ['a@mail.Müller.de'], stopped],
  [list, ['a@corp.co.uk'], stopped],
  [list, ['a b@x.de'], 'Not sent: a b@x.de cannot be checked against the contact-stop list.'],
  ['[{"status":"OK"}]', [], invalid],
  ['[{"status":"DNC","addresses":"a@b.de"}]', [], invalid],
  ['[{"status":"DNC","addresses":["a"]}]', [], invalid],
  ['{}', [], invalid],
])('the contact stops %s for %j', async (text, recipients, message) => {
  const data = tempFolder();
  const path = join(data, 'stops.json');
  writeFileSync(path, text);
  const check = checkContactStops(path, recipients);
  await (message ? expect(check).rejects.toThrow(message) : check);
});

test('a list that is missing, relative or the database stops every mail', async () => {
  const data = tempFolder();
  const database = join(data, 'ostrel.db');
  writeFileSync(database, '[]');
  holdForTest(database);
  for (const path of [join(data, 'missing'), 'stops.json', '', database]) {
    await expect(checkContactStops(path, [])).rejects.toThrow(invalid);
  }
  await checkContactStops(undefined, ['anybody']);
});

test.each([
  ['lists\\stop.json', '/work/lists/stop.json'],
  ['/etc/stop.json', '/etc/stop.json'],
  ['C:\\stop.json', 'C:\\stop.json'],
  ['../stop.json', '../stop.json'],
  ['', ''],
])('the list %j is read from %j', (path, expected) => {
  expect(contactStopPath(path, '/work')).toBe(expected);
});

test.each([
  ['Auto-Submitted: no', 'a@x.de', undefined],
  ['Auto-Submitted: auto-generated; x', 'a@x.de', 'auto-reply'],
  [
    'Auto-Submitted: auto-replied\nContent-Type: multipart/report; report-type="delivery-status"',
    'a@x.de',
    'delivery report',
  ],
  ['Return-Path: <>\nAuto-Submitted: auto-generated', 'MAILER-DAEMON@x.de', 'delivery report'],
  ['Precedence: list\nList-Id: x', 'a@x.de', 'bulk mail'],
  ['Precedence: list\nList-Id: Info <info.X.de>\nList-Unsubscribe: <x>', 'a@y.de', undefined],
  ['List-Id: <news.y.de>', 'a@y.de', 'newsletter or mailing list'],
  ['List-Unsubscribe: <x>', 'a@x.de', 'newsletter or mailing list'],
  ['Return-Path: < >', 'a@x.de', 'delivery report'],
  ['', 'NoReply+abc@x.de', 'no-reply sender'],
  ['', 'noreplies@x.de', undefined],
])('mail with %j from %s is automatic: %s', (headers, sender, reason) => {
  expect(automaticReason(splitHeaders(Buffer.from(`${headers}\n\n`)).headers, sender, 'me@x.de')).toBe(reason);
});

test('only mail that new mail started is marked', () => {
  const apps: Record<string, { transport: ConnectorTransport }> = {
    box: { transport: 'mail' },
    shop: { transport: 'http' },
  };
  const connectorOf = (id: string) => apps[id];
  const marked = (transport: ConnectorTransport, source?: string) =>
    markAutoReply({ transport }, { to: 'a' }, source ? { source } : undefined, connectorOf).autoReplied;
  expect(marked('mail', 'app:box')).toBe(true);
  expect([marked('http', 'app:box'), marked('mail', 'app:shop'), marked('mail', 'chat:1'), marked('mail')]).toEqual(
    Array(4).fill(undefined),
  );
});

test.each<[unknown, string | string[]]>([
  ['Ann <a@x.de>, b@x.de', ['a@x.de', 'b@x.de']],
  [['a@x.de', ''], ['a@x.de']],
  [7, 'to must be addresses.'],
  [['a@x.de', 'b'], 'to has something that is not an email address.'],
  ['a@x.de\r\nBcc: b@x.de', 'to has something that is not an email address.'],
  ['', 'to needs at least one address.'],
  [Array(101).fill('a@x.de'), 'to has more than 100 addresses.'],
])('the recipients %j', (to, expected) => {
  const read = () => addressParam({ to }, 'to', true).map(({ address }) => address);
  if (typeof expected === 'string') expect(read).toThrow(expected);
  else expect(read()).toEqual(expected);
});

test('texts are held to their length', () => {
  const read = (text: unknown, required = false) => textParam({ text }, 'text', { required, max: 3 });
  expect([read('abc'), read(''), read(undefined)]).toEqual(['abc', undefined, undefined]);
  expect(() => read('abcd')).toThrow('text is too long.');
  expect(() => read(3)).toThrow('text must be text.');
  expect(() => read('', true)).toThrow('text is missing.');
});
