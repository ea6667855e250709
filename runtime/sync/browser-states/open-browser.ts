import type { BrowserContext, Frame, Page } from 'playwright-core';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { asText } from '../../../common/json.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { type BrowserState, completed, cookieKey, digestOf } from './browser-state.ts';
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
    // The driver empties the whole browser first: no page that is at work should notice without need.
    if (digestOf({ ...before, cookies: [] }) === digestOf({ ...state, cookies: [] })) {
      await this.#replaceCookies(before, state);
      return;
    }
    const kept = new Set(state.origins.map(({ origin }) => origin));
    // And only the sites that it is told of.
    const emptied = before.origins.flatMap(({ origin }) => (kept.has(origin) ? [] : { origin, localStorage: [] }));
    const given = { cookies: state.cookies, origins: [...state.origins, ...emptied] };
    await this.context.setStorageState(given as Parameters<BrowserContext['setStorageState']>[0]);
    for (const { origin } of given.origins) this.#visited.add(origin);
  }

  async #replaceCookies(before: BrowserState, { cookies }: BrowserState): Promise<void> {
    const had = new Map(before.cookies.map((cookie) => [cookieKey(cookie), canonicalJson(cookie)]));
    const next = new Set(cookies.map(cookieKey));
    const changed = cookies.filter((cookie) => had.get(cookieKey(cookie)) !== canonicalJson(cookie));
    for (const cookie of before.cookies.filter((each) => !next.has(cookieKey(each)))) {
      const [domain, path] = [asText(cookie.domain), asText(cookie.path)];
      await this.context.clearCookies({ name: cookie.name, domain, path });
    }
    if (changed.length > 0) await this.#add(changed);
  }

  /** What a browser forgets at its end was not removed: on another PC the agent is still signed in by it. */
  async bringBack(base: BrowserState | undefined): Promise<void> {
    const here = new Set((await this.context.cookies()).map((cookie) => cookieKey({ ...cookie })));
    const lost = base?.cookies.filter((cookie) => cookie.expires === -1 && !here.has(cookieKey(cookie))) ?? [];
    if (lost.length > 0) await this.#add(lost);
  }

  #add(cookies: BrowserState['cookies']): Promise<void> {
    return this.context.addCookies(cookies as Parameters<BrowserContext['addCookies']>[0]);
  }
}
