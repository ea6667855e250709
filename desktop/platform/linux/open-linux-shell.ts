import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import type { DesktopServices } from '../services.ts';
import type { Shell } from '../shell.ts';
import { LinuxShell, type LinuxShellOptions } from './linux-shell.ts';

/** The whole shell of a Linux desktop: its windows, and what the desktop around them offers. */
export async function openLinuxShell(options: LinuxShellOptions): Promise<Shell> {
  const windows = new LinuxShell(options);
  return {
    platform: windows.platform,
    services: plainServices(),
    openWindow: (wanted) => windows.openWindow(wanted),
    openWorkshop: (wanted) => windows.openWorkshop(wanted),
    startRuntime: windows.startRuntime,
    close: () => windows.close(),
  };
}

function plainServices(): DesktopServices {
  const open = async (target: string) => {
    const program = spawnProcess('xdg-open', [target], { detached: true, stdio: 'ignore' });
    await new Promise((resolve, reject) => program.once('spawn', resolve).once('error', reject));
    program.unref();
  };
  return {
    opener: { link: open, path: open },
    dialogs: { ask: async ({ cancel }) => cancel, choose: async () => [] },
    power: { onEvent: () => () => {} },
    clipboard: {
      async write() {
        throw new Error('The clipboard is not available in this build of the app.');
      },
    },
    beep() {},
  };
}
