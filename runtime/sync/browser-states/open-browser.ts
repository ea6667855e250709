import type { BrowserContext, Frame, Page } from 'playwright-core';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { type BrowserState, completed, cookieKey } from './browser-state.ts';
import { maxStateSize } from './state-files.ts';

/** An agent's browser while it runs. */
export class OpenBrowser {
  /** The sites of which the driver tells. */
  readonly #visited = new Set<string>();

  constructor(private readonly context: BrowserContext) {
    const note = (frame: Frame) => this.#visited.add(tryParseUrl(frame.url())?.origin ?? '');
    const follow = (page: Page) => page.on('framenavigated', note);
    for (const page of context.pages()) follow(page);
    context.on('page', follow);
  }

  /** What it has now, or nothing when that is too large to travel. `base` says what it had of sites not visited since. */
  async read(base: BrowserState | undefined): Promise<BrowserState | undefined> {
    for (const indexedDB of [true, false]) {
      const state = completed(await this.context.storageState({ indexedDB }), base, this.#visited);
      if (JSON.stringify(state).length < maxStateSize) return state;
    }
    return undefined;
  }

  async replace(before: BrowserState, state: BrowserState): Promise<void> {
    const kept = new Set(state.origins.map(({ origin }) => origin));
    // The driver empties only the sites that it is told of.
    const emptied = before.origins.flatMap(({ origin }) => (kept.has(origin) ? [] : { origin, localStorage: [] }));
    const given = { cookies: state.cookies, origins: [...state.origins, ...emptied] };
    await this.context.setStorageState(given as Parameters<BrowserContext['setStorageState']>[0]);
    for (const { origin } of given.origins) this.#visited.add(origin);
  }

  /** What a browser forgets at its end was not removed: on another PC the agent is still signed in by it. */
  async bringBack(base: BrowserState | undefined): Promise<void> {
    const here = new Set((await this.context.cookies()).map((cookie) => cookieKey({ ...cookie })));
    const lost = base?.cookies.filter((cookie) => cookie.expires === -1 && !here.has(cookieKey(cookie))) ?? [];
    if (lost.length > 0) await this.context.addCookies(lost as Parameters<BrowserContext['addCookies']>[0]);
  }
}
