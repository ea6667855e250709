import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import type { Dialogs } from '../platform/services.ts';
import type { WayOut } from '../tabs/page/ways-out.ts';
import type { WorkspaceBrowser } from '../tabs/workspace-browser.ts';

const longestShowMs = 5 * secondMs;

interface Leaving {
  /** Missing where no website opens. */
  browser?: Pick<WorkspaceBrowser, 'mayGo'>;
  dialogs: Pick<Dialogs, 'ask'>;
  title(): string;
  show(): Promise<void>;
}

/** Whether the app may take the websites away, which the person decides where something there is not sent. */
export async function leaveWebsites(way: WayOut, { browser, dialogs, title, show }: Leaving): Promise<boolean> {
  const isUpdate = way === 'update';
  const ask = async (sites: string[]) => {
    const answer = await dialogs.ask({
      title: title(),
      message: isUpdate ? 'Restart Tamsel?' : 'Quit Tamsel?',
      detail: `Something on ${sites.join(', ')} is not sent or saved yet. It would be lost.`,
      buttons: [isUpdate ? 'Restart' : 'Quit', 'Keep open'],
      cancel: 1,
      // Else nobody could ever quit.
      unasked: isUpdate ? 1 : 0,
      // Another of their PCs may have wanted the update.
      signal: isUpdate ? AbortSignal.timeout(minuteMs) : undefined,
    });
    // A window that does not come changes nothing in what they answered.
    if (answer !== 0) await waitAtMost(longestShowMs, show()).catch(() => {});
    return answer === 0;
  };
  return (await browser?.mayGo(way, ask)) ?? true;
}
