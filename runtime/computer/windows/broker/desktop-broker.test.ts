import { expect, test } from 'vitest';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import { HelperProcess } from '../../helper/helper-process.ts';
import { DesktopBroker } from './desktop-broker.ts';
import { fakeBroker } from './fake-broker.test-support.ts';

const program = {
  command: '',
  startTimeoutMs: 2000,
  startFailure: { exit: 'It ended.', timeout: 'Not in time.', repeated: 'Again and again.' },
};

async function helperBy(address: Awaited<ReturnType<typeof fakeBroker>>) {
  const services = await testServices();
  const broker = new DesktopBroker(services, 'win32', address);
  const helper = new HelperProcess({ ...services, program, spawn: (options) => broker.startHelper(options) });
  return { broker, helper, log: services.log };
}

test('the helper works through the broker, and no secret crosses the pipe in clear', async () => {
  const address = await fakeBroker(({ op }) => (op === 'windows' ? [{ hwnd: 7, title: 'Sign in' }] : {}));
  const { broker, helper } = await helperBy(address);
  const [windows] = await Promise.all([
    helper.call('windows', {}),
    helper.call('type', { text: 'hunter2 😀' }),
    helper.call('act', { hwnd: 7, rid: 'x', action: 'set_value', value: 'hunter3' }),
  ]);
  expect(windows).toMatchObject([{ hwnd: 7, title: 'Sign in' }]);
  expect(address.requests).toMatchObject([
    { op: 'windows' },
    { op: 'type_secret', args: { secret: 'hunter2 😀' } },
    { op: 'act', args: { action: 'set_value', secret: 'hunter3' } },
  ]);
  expect(address.lines.join()).not.toMatch(/hunter|text/);
  expect(broker.atSecureDesktop()).toBe(true);
  await helper.dispose();
});

test.each([
  ['a program that does not hold the key', undefined, (right: Buffer) => Buffer.alloc(right.length), 'did not prove'],
  ['a short number', { nonce: Buffer.alloc(15).toString('base64') }, undefined, 'no broker greeting'],
  ['another greeting', { broker: 2 }, undefined, 'no broker greeting'],
])('nothing is said to %s that took the place of the broker', async (_name, greeting, proof, reason) => {
  const address = await fakeBroker(undefined, { greeting, proof });
  const { helper, log } = await helperBy(address);
  await expect(helper.call('type', { text: 'hunter2' })).rejects.toThrow('It ended.');
  expect(address.lines.slice(1)).toEqual([]);
  expect(JSON.stringify(log.entries)).toContain(reason);
});

test.each([
  [{ state: 'declined' }, 'Windows asked and got no Yes.'],
  [{ state: 'failed', code: 6 }, 'its setup failed (exit 6).'],
  [{ state: 'other-user' }, 'serves another Windows user'],
  [{ state: 'installed' }, undefined],
] as const)('an agent reads why the lock screen is out of its reach: %o', (report, text) => {
  const services = { log: memoryLog(), outside: emptyMachine(tempFolder()), supervisor: undefined as never };
  const broker = new DesktopBroker(services, 'win32');
  expect(broker.setupNote()).toBeUndefined();
  broker.noteSetup({ script: '', ...report });
  if (text) expect(broker.setupNote()).toContain(text);
  else expect(broker.setupNote()).toBeUndefined();
});
