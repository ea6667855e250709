import { expect, onTestFinished, test } from 'vitest';
import { Bus } from '../../../desktop/platform/linux/services/bus.ts';
import { LinuxNotices } from '../../../desktop/platform/linux/services/notices.ts';
import { playSession } from './play-session.ts';

test('a notice stands as it was written, and tells of its click or its end', async () => {
  const session = await playSession();
  const bus = await Bus.connect(session.env.DBUS_SESSION_BUS_ADDRESS!);
  onTestFinished(() => bus.close());
  const notices = await LinuxNotices.open(bus, '');
  const ends: string[] = [];
  const show = (title: string, body: string) =>
    notices.show({ title, body, silent: true }, (clicked) => ends.push(`${title}: ${clicked}`));
  const shown = () => session.run('dunstctl', 'count', 'displayed').then(Number);

  show('clicked', 'Hello');
  await expect.poll(shown).toBe(1);
  await session.run('dunstctl', 'action', '0');
  await expect.poll(() => ends).toEqual(['clicked: true']);
  show('closed', 'Is <b> & "c" > 1?').close();
  await expect.poll(() => ends).toEqual(['clicked: true', 'closed: false']);
  expect(await session.run('dunstctl', 'history')).toContain('Is &lt;b&gt; &amp;');
});
