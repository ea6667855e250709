import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { DesktopBroker } from '../broker/desktop-broker.ts';
import { fakeBroker } from '../broker/fake-broker.test-support.ts';
import { lockAfterSignIn } from './lock-after-sign-in.ts';
import { SignInAfterRestart } from './sign-in-after-restart.ts';

/** A Windows PC whose user has the password "right". */
async function windowsPc(more: object = {}) {
  const status = { stored: false, account: 'Dana', lockAfter: true, ...more };
  const address = await fakeBroker(({ op, args }) => {
    if (op === 'signin_store' && args.secret !== 'right') throw { code: 'wrong_password', message: 'No.' };
    if (op === 'signin_store') status.stored = true;
    if (op === 'signin_clear') status.stored = false;
    if (op === 'signin_handled') Object.assign(status, { pendingLock: false });
    return status;
  });
  const company = await testCompany();
  const { services } = company;
  const broker = new DesktopBroker(services, 'win32', address);
  const signIn = new SignInAfterRestart(services, broker);
  Object.assign(services.computer, { signIn });
  const save = (id: string, value: string) => services.secrets.save({ id, label: id, kind: 'password', value });
  return { ...company, status, address, broker, signIn, save };
}

test('an agent turns the sign-in on with the stored password, and the copy follows the catalog', async () => {
  const { services, mara, signIn, save, status, address } = await windowsPc();
  const call = toolsOf(services, mara);
  const { security } = services;
  /** It hands out a password, so the person is asked each time. */
  const turnOn = async (secret: string) => {
    const answer = call('computer.sign_in_after_restart', { secret });
    await expect.poll(() => security.requests().length).toBe(1);
    for (const { id } of security.requests()) security.answer(id, 'once');
    return answer;
  };
  await save('old', 'wrong');
  await save('windows', 'right');

  expect((await turnOn('secret://old')).text).toContain('Windows does not accept that password');
  expect(signIn.config()).toBeUndefined();
  const { text } = await call('computer.sign_in_after_restart', { secret: 'secret://no such' });
  expect(text).toContain('There is no such secret');
  expect((await turnOn('windows')).text).toContain('is on for Dana (password from secret://windows)');
  expect(address.lines.join()).not.toContain('right');

  signIn.start();
  services.secrets.remove('windows');
  await expect.poll(() => status.stored).toBe(false);
  expect(signIn.config()).toBeUndefined();
  signIn.stop();
});

test('where the person put the broker off, the refusal says how it is set up', async () => {
  const { services } = await testCompany();
  const broker = new DesktopBroker(services, 'win32');
  const signIn = new SignInAfterRestart(services, broker);
  await expect(signIn.status()).rejects.toThrow('asks Windows once');
  broker.noteSetup({ state: 'later', script: '' });
  await expect(signIn.status()).rejects.toThrow(/the person chose Later.*sets it up.*Settings › General/);
});

const minute = 60_000;

test.each([
  ['right after the sign-in', 1 * minute, 1],
  ['6 minutes later, when somebody may be at work', 6 * minute, 0],
  ['for a sign-in before the last start of the PC', 30 * minute, 0],
])('one of the companies of a PC locks its screen %s', async (_name, ago, locks) => {
  const now = Date.now();
  const pending = { stored: true, pendingLock: true, lastResult: 'signed_in' };
  const { services, signIn, broker } = await windowsPc({ ...pending, lastSignInAt: now - ago });
  services.clock.now = () => now;
  let locked = 0;
  const { signal } = new AbortController();
  const lock = async () => {
    locked += 1;
    await sleep(50);
  };
  const steps = { broker, signal, desktopMs: 1, bootAt: now - 20 * minute, folder: tempFolder(), lock };
  await Promise.all([lockAfterSignIn(services, signIn, steps), lockAfterSignIn(services, signIn, steps)]);
  expect(locked).toBe(locks);
});
