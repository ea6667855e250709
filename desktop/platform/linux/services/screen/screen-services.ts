import type { DesktopServices } from '../../../services.ts';
import type { Desk } from '../../../x11/desk.ts';
import type { Bus, BusObject } from '../bus.ts';
import { askExtension } from './ask-extension.ts';
import { X11Clipboard } from './clipboard.ts';
import { X11Screens } from './screens.ts';
import { X11Shortcuts } from './shortcuts.ts';

type ScreenServices = Pick<DesktopServices, 'clipboard' | 'beep' | 'screens' | 'shortcuts' | 'idleSeconds'>;

const idleMonitor: BusObject = {
  name: 'org.gnome.Mutter.IdleMonitor',
  path: '/org/gnome/Mutter/IdleMonitor/Core',
  interface: 'org.gnome.Mutter.IdleMonitor',
};

export async function screenServices(
  desk: Desk | undefined,
  bus: Bus | undefined,
  { XDG_SESSION_TYPE }: NodeJS.ProcessEnv,
): Promise<ScreenServices> {
  if (!desk) return { clipboard: { write: () => Promise.reject(new Error('There is no clipboard here.')) }, beep() {} };
  const always = {
    clipboard: new X11Clipboard(desk),
    screens: new X11Screens(desk),
    beep: () => desk.do('Bell', 0),
  };
  // There, X hears only of keys that one of its own windows gets.
  if (XDG_SESSION_TYPE === 'wayland') {
    const isKnown = await bus?.has(idleMonitor.name);
    return { ...always, ...(bus && isKnown && { idleSeconds: () => idleByMonitor(bus) }) };
  }
  return { ...always, shortcuts: new X11Shortcuts(desk), idleSeconds: () => idleByScreen(desk) };
}

async function idleByMonitor(bus: Bus): Promise<number> {
  const [ms] = await bus.call(idleMonitor, 'GetIdletime');
  return Number(ms) / 1000;
}

async function idleByScreen(desk: Desk): Promise<number> {
  const { idle } = await askExtension<{ idle: number }>(desk, 'screen-saver', 'QueryInfo', desk.root);
  return idle / 1000;
}
