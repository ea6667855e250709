import { secondMs } from '../../common/time/durations.ts';
import type { HostOperations } from '../runtime/host/host-operations.ts';
import type { DesktopLog } from '../runtime/log/desktop-log.ts';
import { Quit } from '../runtime/quit/quit.ts';
import { watchSessionEnd } from '../runtime/quit/watch-session-end.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import type { QuitCause } from '../start/launch/decide-launch.ts';
import type { DesktopStart } from '../start-desktop.ts';
import type { UpdateFacade } from '../updates/update-facade.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { TrayIcon } from '../window/tray/tray-icon.ts';

interface Parts {
  start: DesktopStart;
  link: RuntimeLink;
  window: MainWindow;
  channel: WindowChannel;
  operations: HostOperations;
  tray: TrayIcon;
  updates: UpdateFacade;
  cleanup: (() => void)[];
  stopPower(): void;
  mayLeave(): Promise<boolean>;
  log: DesktopLog;
}

const saveMs = 3 * secondMs;

/** How everything that was started ends. */
export function appQuit(parts: Parts): Quit {
  const { start, link, window, channel, operations, tray, updates, cleanup, stopPower, mayLeave, log } = parts;
  const { shell, recordQuit, exit, housekeeping } = start;
  const { rpc } = link;
  let endedBy: QuitCause | undefined;
  watchSessionEnd({
    power: shell.services.power,
    record: () => recordQuit('system'),
    bye: (reason) => rpc.call('devices.bye', { reason }),
    log,
  });
  return new Quit({
    mayLeave,
    isFailedUpdateQuit: () => updates.blockFailedUpdateQuit(),
    begin() {
      window.letGo();
      tray.letGo();
      endedBy = recordQuit(updates.draining ? 'update' : 'person');
    },
    cleanup,
    commitDrainedQuit: () => updates.commitDrainedQuit(),
    quitReadyLine: () => updates.quitReadyLine,
    actions: () => ({
      flushDrafts: () => channel.prepareRestart(saveMs),
      disposeUpdates: () => updates.service.dispose(),
      // Other devices keep the last reason that they hear.
      bye: () => rpc.call('devices.bye', { reason: endedBy === 'system' ? 'session-end' : 'quit' }),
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
