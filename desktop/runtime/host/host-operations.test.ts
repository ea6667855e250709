import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { HostOperations, type OperationParts } from './host-operations.ts';

function setUp(parts: Partial<OperationParts> = {}) {
  const clock = new ManualClock();
  const happened: unknown[] = [];
  const note = (what: string) => (said?: unknown) => void happened.push([what, said]);
  const notices: { title: string; silent: boolean; click(): void }[] = [];
  const window = { seen: false };
  const operations = new HostOperations({
    services: {
      opener: { link: async (address) => note('link')(address), path: async (path) => note('path')(path) },
      power: { onEvent: () => () => {}, keepAwake: () => note('released') },
      keyring: {
        problem: async () => undefined,
        encrypt: async (text) => Buffer.from(text),
        decrypt: () => Promise.reject(new Error('Wrong key.')),
      },
      notices: {
        show({ silent, title }, done) {
          notices.push({ title, silent, click: () => done(true) });
          return { close: () => note('closed')(title) };
        },
      },
      beep: note('beep'),
      badge: { set: note('badge') },
    },
    window: { isPersonHere: () => window.seen, show: note('shown'), navigate: note('opened') },
    onBadge: () => {},
    clock,
    ...parts,
  });
  const ask = (op: string, args: JsonObject = {}) => operations.handle({ type: 'host', id: 1, op, args });
  return { ask, clock, happened, notices, operations, window };
}

test.for<[op: string, args: JsonObject, code: string, message: string]>([
  ['encrypt', { plain: 5 }, 'bad_request', 'Invalid secret.'],
  ['decrypt', { cipher: new Uint8Array() }, 'bad_request', 'Invalid secret.'],
  ['decrypt', { cipher: new Uint8Array(9) }, 'unavailable', 'A stored secret could not be decrypted on this system.'],
  ['openExternal', { url: 'file:///etc/passwd' }, 'forbidden', 'Only web and mail links can be opened.'],
  ['openExternal', { url: 'tamsel' }, 'forbidden', 'Only web and mail links can be opened.'],
  ['openPath', { path: 'notes.txt' }, 'bad_request', 'Invalid path.'],
  ['openPath', { path: '/a\0b' }, 'bad_request', 'Invalid path.'],
  ['releaseAwake', {}, 'bad_request', 'Invalid id.'],
  ['pdf.print', { html: '' }, 'unavailable', 'PDFs are not available in this build of the app.'],
  ['repair.fresh', {}, 'unavailable', 'Starting fresh is not available here.'],
  ['runtime.restart', {}, 'unavailable', 'The runtime host answers this request.'],
  ['constructor', {}, 'bad_request', 'Unknown host operation.'],
])('%s %j is refused: %s', async ([op, args, code, message]) => {
  const { ask, happened } = setUp();
  await expect(ask(op, args)).rejects.toMatchObject({ code, message });
  expect(happened).toEqual([]);
});

test('secrets are refused with the keyring’s own reason', async () => {
  const problem = 'No system keyring is available, so secrets cannot be stored safely.';
  const never = () => Promise.reject(new Error('Asked all the same.'));
  const keyring = { problem: async () => problem, encrypt: never, decrypt: never };
  const { ask } = setUp({
    services: { keyring, opener: { link: never, path: never }, power: { onEvent: () => () => {} }, beep: () => {} },
  });
  expect(await ask('storage.ready')).toEqual({ available: false, reason: problem });
  await expect(ask('encrypt', { plain: 'secret' })).rejects.toMatchObject({ code: 'unavailable', message: problem });
});

test('a notice sounds at most every three seconds, and its click opens what it is about', async () => {
  const { ask, clock, happened, notices, window } = setUp();
  const first = ask('notify', { title: 'One', tag: '1.1.5', taskId: '1.1.5' });
  clock.advance(2_999);
  void ask('notify', { title: 'Two', tag: '1.1.5', silent: true });
  void ask('notify', { title: 'Three' });
  clock.advance(1);
  void ask('notify', { title: 'Four' });
  expect(notices.map(({ silent }) => silent)).toEqual([false, true, true, false]);
  notices[0]?.click();
  expect(await first).toEqual({ clicked: true });
  expect(happened).toEqual([
    ['closed', 'One'],
    ['shown', undefined],
    ['opened', { taskId: '1.1.5' }],
  ]);

  clock.advance(3_000);
  window.seen = true;
  expect(await ask('notify', { title: 'Five' })).toEqual({ clicked: false });
  expect([notices.length, happened.at(-1)]).toEqual([4, ['beep', undefined]]);
  clock.advance(3_000);
  const before = happened.length;
  await ask('notify', { title: 'The page chimes', due: true });
  expect([notices.length, happened.length]).toEqual([4, before]);
});

test('a notice names its company where the PC has several', async () => {
  let company: string | undefined = 'Bakery';
  const { ask, notices } = setUp({ company: () => company });
  void ask('notify', { title: 'Manager' });
  company = undefined;
  void ask('notify', { title: 'Manager' });
  expect(notices.map(({ title }) => title)).toEqual(['Bakery · Manager', 'Manager']);
});

test('the PC may sleep again once every wish is taken back, or its runtime is gone', async () => {
  const { ask, happened, operations } = setUp();
  const ids = [];
  for (let wish = 0; wish < 32; wish++) ids.push(await ask('keepAwake', { reason: 'work' }));
  await expect(ask('keepAwake')).rejects.toMatchObject({ code: 'conflict' });
  await ask('releaseAwake', ids[0] as JsonObject);
  expect(happened).toHaveLength(1);
  await ask('keepAwake');
  operations.releaseAll();
  expect(happened).toHaveLength(33);
});

test.for([
  [100_000, 99_999],
  [2.9, 2],
  [-3, 0],
  ['5', 0],
])('a badge of %j shows %j', async ([count, shown]) => {
  const { ask, happened } = setUp();
  await ask('setBadge', { count });
  expect(happened).toEqual([['badge', shown]]);
});
