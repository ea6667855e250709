import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Devtools } from '../web-tabs.ts';

const probeMs = 1500;
const freeMs = 5000;
/** Else the page would hang again before it is left. */
const stopTimers = 'for (let id = setTimeout(() => {}); id > 0; id--) clearTimeout(id)';

/**
 * Before a page is told to go anywhere: while it hangs it does not go, and once it was told to, nothing frees it any more.
 * Its process ends only where nothing else helps, since the pages that it opened end with it.
 */
export async function freePage(page: Devtools): Promise<void> {
  const answers = (expression: string, ms: number) =>
    waitAtMost(
      ms,
      page.call('Runtime.evaluate', { expression }).catch(() => {}),
    );
  if (await answers('0', probeMs)) return;
  const allowScripts = (isAllowed: boolean) => {
    page.call('Emulation.setScriptExecutionDisabled', { value: !isAllowed }).catch(() => {});
  };
  allowScripts(false);
  page.call('Runtime.terminateExecution').catch(() => {});
  const isFree = await answers(stopTimers, freeMs);
  allowScripts(true);
  if (!isFree) await endProcess(page);
}

async function endProcess(page: Devtools): Promise<void> {
  let stop = () => {};
  const ended = new Promise<void>((resolve) => {
    stop = page.on('Inspector.targetCrashed', () => resolve());
  });
  // It answers only when it fails.
  page.call('Page.crash').catch(() => {});
  await waitAtMost(freeMs, ended).finally(stop);
}
