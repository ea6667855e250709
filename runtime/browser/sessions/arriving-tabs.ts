import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext, Page } from 'playwright-core';

const longestMs = 5000;
const lookMs = 20;

/**
 * Tabs that are in the browser, but not yet shown by its driver, which waits for their first answer. A page that calls
 * for a tab need not get one, so only the browser tells.
 */
export class ArrivingTabs {
  /** By the browser's id, until when each is waited for. */
  readonly #coming = new Map<string, number>();
  readonly #shown = new Set<string>();

  async watch(context: BrowserContext): Promise<void> {
    const devtools = await context.browser()?.newBrowserCDPSession();
    devtools?.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
      if (type === 'page' && !this.#shown.has(targetId)) this.#coming.set(targetId, performance.now() + longestMs);
    });
    devtools?.on('Target.targetDestroyed', ({ targetId }) => {
      this.#coming.delete(targetId);
      this.#shown.delete(targetId);
    });
    await devtools?.send('Target.setDiscoverTargets', { discover: true });
  }

  /** The driver shows this one. */
  async arrived(page: Page): Promise<void> {
    const devtools = await page.context().newCDPSession(page);
    const { targetInfo } = await devtools.send('Target.getTargetInfo');
    this.#shown.add(targetInfo.targetId);
    this.#coming.delete(targetInfo.targetId);
    await devtools.detach();
  }

  async settled(): Promise<void> {
    while ([...this.#coming.values()].some((latest) => latest > performance.now())) await sleep(lookMs);
  }
}
