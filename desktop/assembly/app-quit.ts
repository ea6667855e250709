import { secondMs } from '../../common/time/durations.ts';
import type { HostOperations } from '../runtime/host/host-operations.ts';
import type { DesktopLog } from '../runtime/log/desktop-log.ts';
import { Quit } from '../runtime/quit/quit.ts';
import { watchSessionEnd } from '../runtime/quit/watch-session-end.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import type { DesktopStart } from '../start-desktop.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { TrayIcon } from '../window/tray/tray-icon.ts';
import type { WorkStop } from '../window/tray/work-stop.ts';

interface Parts {
  start: DesktopStart;
  link: RuntimeLink;
  window: MainWindow;
  channel: WindowChannel;
  operations: HostOperations;
  tray: TrayIcon;
  workStop: WorkStop;
  stopPower(): void;
  log: DesktopLog;
}

const saveMs = 3 * secondMs;

/** How everything that was started ends. */
export function appQuit(parts: Parts): Quit {
  const { start, link, window, channel, operations, tray, workStop, stopPower, log } = parts;
  const { shell, recordQuit, exit, housekeeping } = start;
  const { rpc } = link;
  watchSessionEnd({
    power: shell.services.power,
    record: () => recordQuit('system'),
    bye: (reason) => rpc.call('devices.bye', { reason }),
    log,
  });
  return new Quit({
    isFailedUpdateQuit: () => false,
    begin() {
      window.letGo();
      recordQuit('person');
    },
    cleanup: [() => workStop.dispose()],
    commitDrainedQuit: () => false,
    quitReadyLine: () => undefined,
    actions: () => ({
      flushDrafts: () => channel.prepareRestart(saveMs),
      disposeUpdates() {},
      bye: () => rpc.call('devices.bye', { reason: 'quit' }),
      stopRuntime: () => link.stop('quit'),
      startSleeper: (answer) => housekeeping?.startWakeHelper(answer),
      releasePower() {
        stopPower();
        operations.releaseAll();
      },
      destroyTray: () => tray.destroy(),
    }),
    armDueStart: () => housekeeping?.armDueStart(),
    async end() {
      await shell.close();
      exit(0);
    },
    exit,
    log,
  });
}
