import type { DesktopServices } from '../platform/services.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { TrayIcon } from '../window/tray/tray-icon.ts';

interface Closing {
  window: Pick<MainWindow, 'close' | 'knowsClosingQuits' | 'noteClosingQuits'>;
  tray: Pick<TrayIcon, 'isSeen'>;
  dialogs: DesktopServices['dialogs'];
  title(): string;
  /** Whether the closed app is started for what is due. */
  wakes: boolean;
  quit(): void;
}

/** The app goes on in the tray. Where nobody would see it there, closing the window ends it, which the person hears once. */
export async function closeByPerson({ window, tray, dialogs, title, wakes, quit }: Closing): Promise<void> {
  if (await tray.isSeen()) return window.close();
  if (!window.knowsClosingQuits) {
    const answer = await dialogs.ask({
      title: title(),
      message: 'Closing this window quits Tamsel',
      detail: `This desktop has no place for a tray icon, so nothing would show that agents go on working. They stop now, and go on when you open Tamsel again${wakes ? ' or something is due' : ''}.`,
      buttons: ['Quit', 'Keep open'],
      cancel: 0,
    });
    if (answer !== 0) return;
    window.noteClosingQuits();
  }
  quit();
}
