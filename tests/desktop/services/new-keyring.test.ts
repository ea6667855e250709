import { expect, onTestFinished, test, vi } from 'vitest';
import { Bus } from '../../../desktop/platform/linux/services/bus.ts';
import { LinuxKeyring } from '../../../desktop/platform/linux/services/keyring.ts';
import { playSession } from './play-session.ts';

// In a file of its own: a process knows the keyring of one session only.
test('a desktop without a keyring gets one, with the password that the person chooses', async () => {
  const session = await playSession();
  const address = session.env.DBUS_SESSION_BUS_ADDRESS!;
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const bus = await Bus.connect(address);
  onTestFinished(() => bus.close());
  session.start('gnome-keyring-daemon', '--foreground', '--components=secrets');
  await expect.poll(() => bus.has('org.freedesktop.secrets')).toBe(true);

  const keyring = new LinuxKeyring(bus);
  const problem = keyring.problem();
  await session.run('xdotool', 'search', '--sync', '--onlyvisible', '--class', 'gcr-prompter');
  await session.pressUntil(problem, 'ctrl+a', ...'horse', 'Tab', 'ctrl+a', ...'horse', 'Return');
  expect(await problem).toBeUndefined();
  expect(await keyring.decrypt(await keyring.encrypt('äöü'))).toBe('äöü');
});
