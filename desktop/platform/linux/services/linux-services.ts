import { readFile } from 'node:fs/promises';
import { dropUndefined } from '../../../../common/columns.ts';
import type { HostMemory } from '../../../../common/desktop/host-adapter.ts';
import { errorText } from '../../../../common/errors.ts';
import type { DesktopServices } from '../../services.ts';
import { Desk } from '../../x11/desk.ts';
import { joinBus, sessionAddress, systemAddress } from './bus.ts';
import { LinuxDialogs } from './dialogs/dialogs.ts';
import { LinuxKeyring } from './keyring.ts';
import { LinuxNotices } from './notices.ts';
import { LinuxOpener } from './opener.ts';
import { LinuxPower } from './power.ts';
import { Programs } from './programs.ts';
import { screenServices } from './screen/screen-services.ts';
import { openTheme } from './theme.ts';
import { LinuxTray } from './tray/tray.ts';

interface LinuxServicesOptions {
  env: NodeJS.ProcessEnv;
  /** A PNG. */
  icon: string;
  log(line: string): void;
}

export interface LinuxServices extends DesktopServices {
  close(): void;
}

/** Finds out what this desktop offers. */
export async function openLinuxServices({ env, icon, log }: LinuxServicesOptions): Promise<LinuxServices> {
  const programs = new Programs(env);
  const [desk, bus, system] = await Promise.all([
    env.DISPLAY ? joinDesk(env.DISPLAY, log) : undefined,
    joinBus(sessionAddress(env), log),
    joinBus(systemAddress(env), log),
  ]);
  const [power, notices, theme, onScreen] = await Promise.all([
    LinuxPower.open(system, programs, env),
    bus && LinuxNotices.open(bus, icon),
    bus && openTheme(bus),
    screenServices(desk, bus, env),
  ]);
  const closing = new AbortController();
  return {
    opener: new LinuxOpener(programs, bus),
    dialogs: new LinuxDialogs({
      bus,
      programs,
      closing: closing.signal,
      log,
      activeWindow: async () => desk && ownActiveWindow(desk).catch(() => undefined),
    }),
    power,
    memory: () => readMemory(),
    keyring: new LinuxKeyring(bus),
    notices,
    tray: bus && new LinuxTray(bus, log),
    theme,
    trash: programs.find('gio') ? (path) => moveToTrash(programs, path) : undefined,
    ...onScreen,
    onScreenGone: desk && ((listener) => desk.onGone(() => closing.signal.aborted || listener())),
    close() {
      closing.abort();
      for (const open of [bus, system, desk]) open?.close();
    },
  };
}

async function joinDesk(display: string, log: (line: string) => void): Promise<Desk | undefined> {
  return Desk.connect(display).catch((error) => {
    log(`the screen is out of reach: ${errorText(error)}`);
    return undefined;
  });
}

/** So that a dialog opens above it. */
async function ownActiveWindow(desk: Desk): Promise<number | undefined> {
  const [window] = await desk.property(desk.root, '_NET_ACTIVE_WINDOW');
  const [pid] = window ? await desk.property(window, '_NET_WM_PID') : [];
  return pid === process.pid ? window : undefined;
}

async function moveToTrash(programs: Programs, path: string): Promise<void> {
  const { ok } = await programs.ask('gio', ['trash', '--', path]);
  if (!ok) throw new Error(`${path} could not be moved to the trash.`);
}

/** As the kernel tells it. What caches would give back counts as free. */
async function readMemory(file = '/proc/meminfo'): ReturnType<HostMemory['info']> {
  const text = await readFile(file, 'utf8');
  const read = (name: string) => {
    const [, kilobytes] = new RegExp(`^${name}:\\s+(\\d+) kB$`, 'm').exec(text) ?? [];
    return kilobytes === undefined ? undefined : Number(kilobytes);
  };
  const totalKb = read('MemTotal');
  const freeKb = read('MemAvailable') ?? read('MemFree');
  if (totalKb === undefined || freeKb === undefined) throw new Error('The system tells nothing of its memory.');
  return dropUndefined({ totalKb, freeKb, swapTotalKb: read('SwapTotal'), swapFreeKb: read('SwapFree') });
}
