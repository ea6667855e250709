import type { ShownSite } from '../../../common/browser/shown-site.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { BrowserHolder } from '../../../common/records/live-view.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { BrowserUse } from '../reading/page-state.ts';

export interface TakeoverEnd {
  agentId: string;
  /** "closed": the browser ended while a person held it. "left": they have long stopped looking at it. */
  reason: 'hand_back' | 'closed' | 'left';
  wake: boolean;
  /** The name of whoever had it, besides the owner. */
  by?: string;
  /** Where the agent last used its browser. */
  context?: BrowserUse;
  /** What the person typed into password fields, for the vault. */
  passwords: KeptPassword[];
}

interface KeptPassword {
  host: string;
  value: string;
}

interface Takeover {
  since: number;
  /** The agent wanted its browser meanwhile. */
  waiting: boolean;
  by?: BrowserHolder;
}

const mostPasswords = 5;

export const takenOverText =
  'The person has taken over my browser. I do other work meanwhile; I am woken when they hand it back.';

const otherHandsText = 'uses this browser now. Take it over to use it yourself.';

/** Which agents' browsers a person holds, and who. Nothing of it outlives the runtime. */
export class BrowserTakeovers {
  readonly #running = new Map<string, Takeover>();
  readonly #uses = new Map<string, BrowserUse>();
  readonly #passwords = new Map<string, KeptPassword[]>();
  /** Who last handed a browser back, unless it was the owner, and the pages that its agent has opened since. */
  readonly #others = new Map<string, { name: string; opened: WeakSet<object> }>();
  readonly #listeners = new Set<(end: TakeoverEnd) => void>();

  constructor(private readonly clock: Clock) {}

  state(agentId: string): Takeover | undefined {
    const takeover = this.#running.get(agentId);
    return takeover && { ...takeover };
  }

  active(agentId: string): boolean {
    return this.#running.has(agentId);
  }

  /** The only site on which its pages stay while whoever isn't the owner holds it. */
  siteOf(agentId: string): ShownSite {
    return this.#running.get(agentId)?.by?.site;
  }

  /** From whoever holds it now. False when it stays in the same hands. */
  start(agentId: string, by?: BrowserHolder): boolean {
    const running = this.#running.get(agentId);
    const isNewWindow = by?.window !== undefined && by.window !== running?.by?.window;
    if (running && (!by || (isSame(running.by, by) && !isNewWindow))) {
      // They may have been shown another one meanwhile.
      if (by && running.by) running.by = { ...running.by, site: by.site };
      return false;
    }
    this.#running.set(agentId, { since: this.clock.now(), waiting: running?.waiting ?? false, ...(by && { by }) });
    return true;
  }

  /** Fails while somebody else holds the browser, or the same person in another window. */
  checkHands(agentId: string, by?: BrowserHolder): void {
    const holder = this.#running.get(agentId)?.by;
    if (!holder || !by || isSame(holder, by)) return;
    throw new OstrelError('conflict', `${holder.name} ${otherHandsText}`);
  }

  /** Fails while a person holds the browser. Every call of the agent begins here, and asks again before it tells what it read. */
  guard(agentId: string, { conversationId, taskId, runId }: BrowserUse = {}): void {
    if (conversationId || taskId || runId) this.#uses.set(agentId, { conversationId, taskId, runId });
    const takeover = this.#running.get(agentId);
    if (!takeover) return;
    takeover.waiting = true;
    throw new OstrelError('conflict', takenOverText, { details: { takeover: true } });
  }

  /** Who, besides the owner, had the page before the agent: what it does there has their rights. */
  handsBefore(agentId: string, page: object | undefined): string | undefined {
    const others = this.#others.get(agentId);
    return others && page && !others.opened.has(page) ? others.name : undefined;
  }

  /** The agent opens an address in the page. */
  opened(agentId: string, page: object): void {
    this.#others.get(agentId)?.opened.add(page);
  }

  /** Remembers what the person signed in with. */
  keep(agentId: string, host: string, values: readonly string[]): void {
    if (!this.active(agentId) || !host || values.length === 0) return;
    const others = (this.#passwords.get(agentId) ?? []).filter(({ value }) => !values.includes(value));
    this.#passwords.set(agentId, [...others, ...values.map((value) => ({ host, value }))].slice(-mostPasswords));
  }

  end(agentId: string, wake = true, reason: 'hand_back' | 'left' = 'hand_back'): boolean {
    const { by } = this.#running.get(agentId) ?? {};
    if (!this.#running.delete(agentId)) return false;
    if (by?.site === undefined) this.#others.delete(agentId);
    else this.#others.set(agentId, { name: by.name, opened: new WeakSet() });
    const context = this.#uses.get(agentId);
    const other = this.#others.get(agentId)?.name;
    const passwords = this.#takePasswords(agentId);
    this.#emit({ agentId, reason, wake, context, passwords, ...(other && { by: other }) });
    return true;
  }

  /** The browser ended. */
  forget(agentId: string, reason: 'closed' | 'shutdown'): void {
    const takeover = this.#running.get(agentId);
    const context = this.#uses.get(agentId);
    const passwords = this.#takePasswords(agentId);
    this.#running.delete(agentId);
    this.#uses.delete(agentId);
    this.#others.delete(agentId);
    if (takeover && reason === 'closed') this.#emit({ agentId, reason, wake: takeover.waiting, context, passwords });
  }

  onEnd(listener: (end: TakeoverEnd) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #takePasswords(agentId: string): KeptPassword[] {
    const passwords = this.#passwords.get(agentId) ?? [];
    this.#passwords.delete(agentId);
    return passwords;
  }

  #emit(end: TakeoverEnd): void {
    for (const listener of this.#listeners) {
      try {
        listener(end);
      } catch {
        // The others still hear of it.
      }
    }
  }
}

/** Whoever names no window may be in any. */
function isSame(one: BrowserHolder | undefined, other: BrowserHolder): boolean {
  if (one?.person !== other.person) return false;
  return !one.window || !other.window || one.window === other.window;
}
