import { expect, test } from 'vitest';
import { linked } from '../link/link.test-support.ts';
import { serveOutdatedPhone } from './outdated-phone.ts';

type Message = { t: string; s: number; b?: string; n?: number };
const upgrade = 'GET /ws?v=1 HTTP/1.1\r\nUpgrade: WebSocket\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n';
const accepted =
  'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n';
const goodbye = '\x88\x02\x03\xe8';

/** A frame as a page sends it: masked. */
function frame(opcode: number, text: string): string {
  const mask = [1, 2, 3, 4];
  const payload = [...text].map((char, at) => char.charCodeAt(0) ^ (mask[at % 4] ?? 0));
  return String.fromCharCode(0x80 | opcode, 0x80 | text.length, ...mask, ...payload);
}

async function outdated() {
  const { a: phone, b } = await linked();
  serveOutdatedPhone(b, { app: '1.2.3', page: 'https://tamsel.example' });
  const got: Message[] = [];
  phone.onMessage((message) => got.push(message as Message));
  const say = async (...messages: object[]) => {
    for (const message of messages) phone.send(message);
    for (let round = 0; round < 3; round++) await new Promise(setImmediate);
    return got.splice(0);
  };
  return { phone, say };
}

const info = '{"id":7,"method":"system.info"}';
const infoAnswer = '{"id":7,"result":{"version":"0.0.0","deviceName":"this phone (app too old for this PC)"}}';
const notice =
  /^HTTP\/1\.1 426 [\s\S]*\r\n\r\nThis Tamsel app is older than your PC \(Tamsel 1\.2\.3\)\. Update .*, or https:\S+\.$/;

test.for<[string, string[], (string | RegExp)[], boolean]>([
  ['a page', ['GET / HTTP/1.1\r\n\r\n'], [notice], true],
  ['another way to the socket', [upgrade.replace('GET', 'POST')], [notice], true],
  ['no key', [upgrade.replace('Sec-', '')], [notice], true],
  ['the socket, in pieces', [upgrade.slice(0, 50), upgrade.slice(50)], [accepted], false],
  ['a ping', [upgrade + frame(9, 'hi')], [accepted, '\x8a\x02hi'], false],
  [
    'the question',
    [upgrade, frame(1, info)],
    [accepted, `\x81${String.fromCharCode(infoAnswer.length)}${infoAnswer}`, goodbye],
    true,
  ],
  ['a goodbye', [upgrade, frame(8, '')], [accepted, goodbye], true],
  ['a frame of 64 bits', [upgrade, '\x81\xff'], [accepted], true],
  ['a flood of frames', [upgrade, frame(2, '').repeat(65)], [accepted], true],
  ['too long a head', ['x'.repeat(32_769)], [], true],
  ['too much at once', [upgrade, '\x81\x7e'.padEnd(65_537)], [accepted], true],
])('an old phone app gets one answer: %s', async ([, sent, answers, isOver]) => {
  const { say } = await outdated();
  const pieces = sent.map((text) => ({ t: 'd', s: 3, b: Buffer.from(text, 'latin1').toString('base64') }));
  const got = await say({ t: 'o', s: 3 }, ...pieces);
  const texts = got.flatMap(({ b }) => (b === undefined ? [] : Buffer.from(b, 'base64').toString('latin1')));
  expect(texts).toEqual(answers.map((answer) => (answer instanceof RegExp ? expect.stringMatching(answer) : answer)));
  expect(got.filter(({ t }) => t === 'a').map(({ n }) => n)).toEqual(sent.map(({ length }) => length));
  expect(got.at(-1)?.t === 'e').toBe(isOver);
});

test('an old phone app has four streams at most', async () => {
  const { say } = await outdated();
  const streams = [0, 1, 2, 3].map((s) => ({ t: 'o', s }));
  expect(await say(...streams, { t: 'o', s: 4 }, { t: 'o', s: 0 }, { t: 'd', s: 4, b: 'AA==' })).toEqual([
    { t: 'e', s: 4 },
    { t: 'e', s: 0 },
  ]);
  expect(await say({ t: 'e', s: 0 }, { t: 'o', s: 4 }, { t: 'o', s: -1 }, { t: 'o' })).toEqual([]);
});
