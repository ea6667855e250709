import { setTimeout as sleep } from 'node:timers/promises';
import type { SideTab } from './session/side-tab.ts';

/** Many dialogs appear only behind a transition, and a look that comes too early costs a whole call of the model. */
const restMs = 250;
const longestAnswerMs = 1000;
const lookMs = 40;

/** Gives whether the document is there in time. */
export async function waitUntilLoaded(tab: SideTab, timeoutMs: number): Promise<boolean> {
  const isLoaded = () => tab.domReady && !tab.navigating;
  // A page or its server that asks something first loads nothing until it has its answer.
  const isOver = () => isLoaded() || tab.dialog !== undefined || tab.cdp.tab.state.signIn !== undefined;
  if (isOver()) return isLoaded();
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      resolve(isLoaded());
    };
    const timer = setTimeout(end, timeoutMs).unref();
    const stop = tab.onEvent(() => {
      if (isOver()) end();
    });
  });
}

/** What a page gets before an agent reads it. `before`: so many answers it waited for already, as some do all the time. */
export async function comeToRest(tab: SideTab, before = 0): Promise<void> {
  await sleep(restMs);
  // Else the agent would read "Sending…" and have to look again.
  const latest = performance.now() + longestAnswerMs;
  while (!tab.dialog && tab.network.inflight() > before && performance.now() < latest) await sleep(lookMs);
}
