import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Bus } from '../../../desktop/platform/linux/services/bus.ts';
import { LinuxTray } from '../../../desktop/platform/linux/services/tray/tray.ts';
import { playSession } from './play-session.ts';

/** A panel along the upper edge with nothing but the tray. */
const panel = `<?xml version="1.0" encoding="UTF-8"?>
<channel name="xfce4-panel" version="1.0">
  <property name="configver" type="int" value="2"/>
  <property name="panels" type="array">
    <value type="int" value="1"/>
    <property name="panel-1" type="empty">
      <property name="position" type="string" value="p=6;x=0;y=0"/>
      <property name="length" type="uint" value="100"/>
      <property name="position-locked" type="bool" value="true"/>
      <property name="size" type="uint" value="30"/>
      <property name="plugin-ids" type="array"><value type="int" value="1"/></property>
    </property>
  </property>
  <property name="plugins" type="empty"><property name="plugin-1" type="string" value="systray"/></property>
</channel>`;

test('a real panel shows the icon and its menu, also after it started anew', async () => {
  const session = await playSession();
  const bus = await Bus.connect(session.env.DBUS_SESSION_BUS_ADDRESS!);
  onTestFinished(() => bus.close());
  const settings = join(session.env.HOME!, '.config/xfce4/xfconf/xfce-perchannel-xml');
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'xfce4-panel.xml'), panel);
  const startPanel = () => session.start('xfce4-panel', '--disable-wm-check');

  const heard = new Set<string>();
  const tray = new LinuxTray(bus, (line) => heard.add(line));
  tray.show('app/ui/icon.png', () => heard.add('icon'));
  tray.setMenu([
    { label: 'Open', run: () => heard.add('open') },
    'line',
    { label: 'Quit', run: () => heard.add('quit') },
  ]);
  expect(await tray.isSeen()).toBe(false);

  const first = startPanel();
  await expect.poll(() => tray.isSeen()).toBe(true);
  const pressIcon = async () => {
    await session.run('xdotool', 'mousemove', '12', '15', 'click', '1');
    return [...heard];
  };
  await expect.poll(pressIcon).toEqual(['icon']);
  const pressLastEntry = async () => {
    await session.run('xdotool', 'key', 'Escape', 'mousemove', '12', '15', 'click', '3');
    await session.run('xdotool', 'mousemove', '50', '73', 'click', '1');
    return [...heard];
  };
  await expect.poll(pressLastEntry).toEqual(['icon', 'quit']);

  first.kill();
  await expect.poll(() => tray.isSeen()).toBe(false);
  heard.clear();
  startPanel();
  await expect.poll(pressIcon).toEqual(['icon']);
  tray.hide();
  expect(await tray.isSeen()).toBe(false);
});
