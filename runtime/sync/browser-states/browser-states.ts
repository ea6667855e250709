import type { BrowserContext, Frame, Page } from 'playwright-core';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { errorData } from '../../../common/error-data.ts';
import { asText } from '../../../common/json.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import type { Services } from '../../services.ts';
import { otherHomes } from '../moves/home-pcs.ts';
import {
  type BrowserState,
  browserStateDigest,
  completed,
  contains,
  cookieKey,
  type KeptBrowserState,
  madeFrom,
  overlaid,
  putTogether,
  readKeptBrowserState,
  type StateFacts,
} from './browser-state.ts';
import { maxStateSize, StateFiles, type StateRecord } from './state-files.ts';

/** Keeps an agent's sign-ins alike on all PCs that it works on. Neither step fails. */
export interface ProfileKeeper {
  /** Before the agent uses its browser. */
  opened(agentId: string, context: BrowserContext): Promise<void>;
  closing(agentId: string, context: BrowserContext, reason: 'closed' | 'shutdown'): Promise<void>;
}

const openingMs = 20 * secondMs;
const closingMs = 8 * secondMs;
/** The runtime itself has little time to end. */
const shutdownMs = 1.5 * secondMs;
const maxTries = 3;

type Needs = Pick<Services, 'agents' | 'pcs' | 'paths' | 'host' | 'log'>;

/** Keeps an agent's sign-ins alike on the person's PCs that it works on. */
export class BrowserStates implements ProfileKeeper {
  readonly files: StateFiles;
  /** Hears of each state that others should have. */
  onChange: (agentId: string) => void = () => {};
  readonly #open = new Map<string, OpenBrowser>();
  readonly #queues = new Map<string, SerialQueue>();

  constructor(private readonly services: Needs) {
    this.files = new StateFiles(services);
  }

  async opened(agentId: string, context: BrowserContext): Promise<void> {
    const open = new OpenBrowser(context);
    this.#open.set(agentId, open);
    context.once('close', () => {
      if (this.#open.get(agentId) === open) this.#open.delete(agentId);
    });
    if (!this.#isShared(agentId) || !this.files.has(agentId)) return;
    await this.#step(agentId, 'browser state not put in', openingMs, async () => {
      await open.bringBack(await this.files.state(agentId, 'base'));
      await this.#putIn(agentId, open);
    });
  }

  async closing(agentId: string, _: BrowserContext, reason: 'closed' | 'shutdown'): Promise<void> {
    const open = this.#open.get(agentId);
    this.#open.delete(agentId);
    if (open) await this.#keep(agentId, open, reason === 'shutdown' ? shutdownMs : closingMs);
  }

  /** What the open browser has now, for a PC that the agent is about to move to. */
  async keepNow(agentId: string): Promise<void> {
    const open = this.#open.get(agentId);
    if (open) await this.#keep(agentId, open, closingMs);
  }

  /** The version that others get: what waits contains all that was here before. */
  current(agentId: string): StateFacts | undefined {
    const { base, waiting } = this.files.record(agentId);
    return waiting ?? base;
  }

  /** The text of the version that others were told of by that hash. */
  async textOf(agentId: string, sha: string): Promise<string | undefined> {
    const record = this.files.record(agentId);
    const place = (['waiting', 'base'] as const).find((one) => record[one]?.sha === sha);
    return place && this.files.text(agentId, place);
  }

  /** A state of another PC. Says whether what is here now holds more than it. */
  async take(agentId: string, text: string): Promise<boolean> {
    const incoming = readKeptBrowserState(text);
    if (!incoming) throw new Error('that is no browser state');
    return this.#queueOf(agentId).run(async () => {
      const record = this.files.record(agentId);
      const [waiting, base] = [await this.files.state(agentId, 'waiting'), await this.files.state(agentId, 'base')];
      const ours = waiting ?? base;
      if (ours && contains(ours, incoming)) return browserStateDigest(ours) !== browserStateDigest(incoming);
      const isApart = waiting !== undefined && !contains(incoming, waiting);
      const next = isApart ? madeFrom(overlaid(waiting, incoming), incoming, waiting) : incoming;
      this.files.note(agentId, { base: record.base, waiting: await this.files.write(agentId, 'waiting', next) });
      this.services.log.info('browser state came', { agentId, bytes: text.length });
      const open = this.#open.get(agentId);
      if (open) await answerWithin(openingMs, this.#putIn(agentId, open)).catch(() => {});
      return this.current(agentId)?.d !== browserStateDigest(incoming);
    });
  }

  /** Of agents that work on no other PC any more. */
  prune(agentIds: readonly string[]): void {
    for (const id of agentIds) if (!this.#isShared(id)) this.files.forget(id);
  }

  #isShared(agentId: string): boolean {
    return otherHomes(this.services, agentId).length > 0;
  }

  async #keep(agentId: string, open: OpenBrowser, ms: number): Promise<void> {
    if (!this.#isShared(agentId)) return;
    await this.#step(agentId, 'browser state not kept', ms, async () => {
      const record = this.files.record(agentId);
      const base = await this.files.state(agentId, 'base');
      const here = await open.read(base);
      if (!here) {
        this.services.log.info('browser state not read', { agentId });
        return;
      }
      if (base && record.base?.d === browserStateDigest(here)) return;
      const kept = madeFrom(here, base);
      const waiting = await this.files.state(agentId, 'waiting');
      // The browser never had what waits, so it waits on, now with what has changed here.
      const merged = waiting && madeFrom(putTogether(here, waiting, base), waiting, kept);
      const next: StateRecord = { base: await this.files.write(agentId, 'base', kept) };
      if (merged) next.waiting = await this.files.write(agentId, 'waiting', merged);
      this.files.note(agentId, { ...next, tries: merged && record.tries });
      this.services.log.info('browser state kept', { agentId, bytes: next.base?.size });
      this.onChange(agentId);
    });
  }

  async #putIn(agentId: string, open: OpenBrowser): Promise<void> {
    const { log } = this.services;
    const record = this.files.record(agentId);
    const { tries = 0 } = record;
    const waiting = tries < maxTries ? await this.files.state(agentId, 'waiting') : undefined;
    if (!waiting) return;
    const base = await this.files.state(agentId, 'base');
    const here = await open.read(base);
    if (!here) return;
    const merged = putTogether(here, waiting, base);
    try {
      if (browserStateDigest(merged) !== browserStateDigest(here)) await open.replace(here, merged);
    } catch (error) {
      this.files.note(agentId, { ...record, tries: tries + 1 });
      log.info('browser state not put in', { agentId, tries: tries + 1, error: errorData(error).code });
      // It may have been emptied first.
      await open.replace(merged, here).catch(() => {});
      return;
    }
    const isAsItCame = contains(waiting, base) && browserStateDigest(merged) === browserStateDigest(waiting);
    const kept: KeptBrowserState = isAsItCame ? waiting : madeFrom(merged, waiting, base);
    this.files.note(agentId, { base: await this.files.write(agentId, 'base', kept) });
    log.info('browser state put in', { agentId });
    this.onChange(agentId);
  }

  async #step(agentId: string, failure: string, ms: number, work: () => Promise<void>): Promise<void> {
    try {
      await answerWithin(ms, this.#queueOf(agentId).run(work));
    } catch (error) {
      this.services.log.info(failure, { agentId, error: errorData(error).code });
    }
  }

  #queueOf(agentId: string): SerialQueue {
    const queue = this.#queues.get(agentId) ?? new SerialQueue();
    this.#queues.set(agentId, queue);
    return queue;
  }
}

/** An agent's browser while it runs. */
class OpenBrowser {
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
    if (browserStateDigest({ ...before, cookies: [] }) === browserStateDigest({ ...state, cookies: [] })) {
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
