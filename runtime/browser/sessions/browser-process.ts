import type { BrowserContext } from 'playwright-core';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { Log } from '../../../machine/log/log.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { TreeKiller } from '../../../machine/processes/tree-killer.ts';

const closeMs = 5000;
/** The runtime itself has little time to end. */
const shutdownMs = 3500;
const graceMs = 1000;

/** The id of the browser's first process, which it says itself: on some systems a script starts it. */
export async function processOf(context: BrowserContext): Promise<number | undefined> {
  try {
    const devtools = await context.browser()?.newBrowserCDPSession();
    const said = await devtools?.send('SystemInfo.getProcessInfo');
    await devtools?.detach();
    return said?.processInfo.find(({ type }) => type === 'browser')?.id;
  } catch {
    return undefined;
  }
}

/** One that does not close in time is ended: its profile could not be opened again before. */
export async function closeBrowser(
  context: BrowserContext,
  { pid, log, reason }: { pid: number | undefined; log: Log; reason: 'closed' | 'shutdown' },
): Promise<void> {
  let ended = false;
  context.once('close', () => (ended = true));
  try {
    await answerWithin(reason === 'shutdown' ? shutdownMs : closeMs, context.close());
  } catch (error) {
    // The id may be another's once the browser is gone.
    if (ended || pid === undefined) throw error;
    log.warn('browser did not close and is ended', { pid });
    const killer = new TreeKiller(thisSystem, log);
    killer.endGraceWithin(graceMs);
    await killer.kill(pid, false);
  }
}
