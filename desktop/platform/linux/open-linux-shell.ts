import { runsWithoutSandbox } from '../chromium/start-chromium.ts';
import type { Shell } from '../shell.ts';
import { LinuxShell, type LinuxShellOptions } from './linux-shell.ts';

interface WholeShellOptions extends LinuxShellOptions {
  /** A PNG. */
  icon: string;
  log(line: string): void;
  /** A window opens as soon as the app is ready for it. */
  opensWindow: boolean;
}

/** The whole shell of a Linux desktop: its windows, and what the desktop around them offers. */
export async function openLinuxShell(options: WholeShellOptions): Promise<Shell> {
  const windows = new LinuxShell(options);
  // Whoever opens the window hears why it cannot.
  if (options.opensWindow) await windows.startBrowser().catch(() => {});
  // Reading all this takes a while, and so does the browser.
  const { openLinuxServices } = await import('./services/linux-services.ts');
  const services = await openLinuxServices(options);
  return {
    platform: windows.platform,
    sandboxOff: runsWithoutSandbox() ? {} : undefined,
    services,
    openWindow: (wanted) => windows.openWindow(wanted),
    webTabs: (window, wanted) => windows.webTabs(window, wanted),
    openFloating: (wanted) => windows.openFloating(wanted),
    openWorkshop: (wanted) => windows.openWorkshop(wanted),
    wantAgentWindow: (profile, wanted) => windows.wantAgentWindow(profile, wanted),
    startRuntime: windows.startRuntime,
    async close() {
      await windows.close();
      services.close();
    },
  };
}
