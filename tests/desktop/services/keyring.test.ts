import { AsyncEntry, findCredentialsAsync } from '@napi-rs/keyring';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Bus } from '../../../desktop/platform/linux/services/bus.ts';
import { LinuxKeyring } from '../../../desktop/platform/linux/services/keyring.ts';
import { playSession } from './play-session.ts';

test('secrets open again in a later start, and a closed keyring keeps its keys', async () => {
  const session = await playSession();
  const address = session.env.DBUS_SESSION_BUS_ADDRESS!;
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const bus = await Bus.connect(address);
  onTestFinished(() => bus.close());
  const isThere = () => bus.has('org.freedesktop.secrets');
  const first = session.start('gnome-keyring-daemon', '--foreground', '--unlock', '--components=secrets');
  first.stdin?.end('horse');
  await expect.poll(isThere).toBe(true);

  // Two companies that start at once don't know of each other.
  const [one, other] = [new LinuxKeyring(bus), new LinuxKeyring(bus)];
  expect(await Promise.all([one.problem(), other.problem()])).toEqual([undefined, undefined]);
  const sealed = await Promise.all([one.encrypt('äöü'), other.encrypt('other')]);
  first.kill();
  await expect.poll(isThere).toBe(false);

  // Nobody has given the password of this session, so the keyring asks for it.
  const shut = async () => {
    const daemon = session.start('gnome-keyring-daemon', '--foreground', '--components=secrets');
    await expect.poll(isThere).toBe(true);
    return daemon;
  };
  const ending = await shut();
  const unanswered = new LinuxKeyring(bus).problem();
  await session.run('xdotool', 'search', '--sync', '--onlyvisible', '--class', 'gcr-prompter');
  ending.kill();
  expect(await unanswered).toContain('keyring');
  await expect.poll(isThere).toBe(false);
  await shut();
  const later = new LinuxKeyring(bus);
  const answerPrompt = async (...keys: string[]) => {
    const problem = later.problem();
    await session.run('xdotool', 'search', '--sync', '--onlyvisible', '--class', 'gcr-prompter');
    await session.pressUntil(problem, 'ctrl+a', ...keys);
    return problem;
  };
  expect(await answerPrompt('Escape')).toContain('The keyring was not unlocked');
  expect(await answerPrompt(...'horse', 'Return')).toBeUndefined();
  expect(await Promise.all(sealed.map((bytes) => later.decrypt(bytes)))).toEqual(['äöü', 'other']);
  const changed = Buffer.from(sealed[0]!);
  changed[changed.length - 1]! ^= 1;
  await expect(later.decrypt(changed)).rejects.toThrow();

  for (const { account } of await findCredentialsAsync('Tamsel')) {
    if (account !== 'current key') await new AsyncEntry('Tamsel', account).deletePassword();
  }
  const bereft = new LinuxKeyring(bus);
  expect(await bereft.decrypt(await bereft.encrypt('new'))).toBe('new');
  await expect(bereft.decrypt(sealed[0]!)).rejects.toThrow('does not have this key');
});

test('without a keyring, nothing is kept', async () => {
  expect(await new LinuxKeyring(undefined).problem()).toContain('No system keyring is available');
});
