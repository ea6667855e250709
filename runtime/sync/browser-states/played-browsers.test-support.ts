import { EventEmitter } from 'node:events';
import type { BrowserContext } from 'playwright-core';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { BrowserState } from './browser-state.ts';
import { BrowserStates } from './browser-states.ts';

const agentId = 'ag_mara';
/** A browser profile without a browser. It tells only of the sites that were visited since it was opened. */
class Profile {
  /** The browser takes no state. */
  isStubborn = false;
  readonly cookies = new Map<string, string>();
  readonly sites = new Map<string, Map<string, string>>();
  #visited = new Set<string>();
  #events = new EventEmitter();

  open(): BrowserContext {
    this.#visited = new Set();
    this.#events = new EventEmitter();
    const page = { on: (event: string, listener: () => void) => this.#events.on(event, listener) };
    return {
      pages: () => [page],
      on: () => {},
      once: () => {},
      cookies: async () => this.#state().cookies,
      clearCookies: async ({ name }: { name: string }) => void this.cookies.delete(name),
      addCookies: async (cookies: BrowserState['cookies']) => {
        for (const { name, value } of cookies) this.cookies.set(name, value);
      },
      storageState: async () => this.#state(),
      setStorageState: async ({ cookies, origins }: BrowserState) => {
        if (this.isStubborn) throw new Error('Invalid cookie fields');
        this.cookies.clear();
        for (const { name, value } of cookies) this.cookies.set(name, value);
        for (const site of this.#visited) this.sites.delete(site);
        this.#visited = new Set(origins.map(({ origin }) => origin));
        for (const { origin, localStorage } of origins) {
          const entries = (localStorage as { name: string; value: string }[]).map(({ name, value }) => [name, value]);
          this.sites.set(origin, new Map(entries as [string, string][]));
        }
      },
    } as unknown as BrowserContext;
  }

  /** Signs in to the site, or out of it. */
  change(site: string, place: 'cookie' | 'entry', value: string | undefined): void {
    if (place === 'cookie') {
      if (value) this.cookies.set(site, value);
      else this.cookies.delete(site);
      return;
    }
    const origin = `https://${site}.example`;
    this.#visited.add(origin);
    this.#events.emit('framenavigated', { url: () => `${origin}/in` });
    const entries = this.sites.get(origin) ?? new Map();
    this.sites.set(origin, entries);
    if (value) entries.set('token', value);
    else entries.clear();
  }

  get(site: string, place: 'cookie' | 'entry'): string | undefined {
    return place === 'cookie' ? this.cookies.get(site) : this.sites.get(`https://${site}.example`)?.get('token');
  }

  #state() {
    const cookies = [...this.cookies].map(([name, value]) => ({ name, value, domain: 'd', path: '/', expires: 9 }));
    const visited = [...this.sites].filter(([origin, entries]) => this.#visited.has(origin) && entries.size > 0);
    const origins = visited.map(([origin, entries]) => ({
      origin,
      localStorage: [...entries].map(([name, value]) => ({ name, value })),
    }));
    return { cookies, origins };
  }
}

interface Unit {
  at: number;
  pc: number;
  d: string;
}

/** One of the agent's PCs, with no more of sync than which version counts. */
export class Pc {
  readonly profile = new Profile();
  readonly states: BrowserStates;
  context?: BrowserContext;
  unit?: Unit;

  constructor(
    readonly n: number,
    now: () => number,
  ) {
    const own = [1, 2, 3].filter((id) => id !== n).map((id) => ({ id: `pc${id}` }));
    const host = { encrypt: async (text: string) => Buffer.from(text), decrypt: async (bytes: Buffer) => `${bytes}` };
    const agents = { get: () => ({ id: agentId }) };
    const pcs = { self: () => ({ id: `pc${n}`, self: true }), own: () => own };
    const services = { agents, pcs, host, paths: { data: tempFolder() }, log: memoryLog() };
    this.states = new BrowserStates(services as never);
    this.states.onChange = () => this.#stamp(now());
  }

  #stamp(now: number): void {
    const d = this.states.current(agentId)?.d ?? '';
    if (d !== this.unit?.d) this.unit = { at: Math.max(now, (this.unit?.at ?? 0) + 1), pc: this.n, d };
  }

  async open(): Promise<void> {
    if (this.context) return;
    this.context = this.profile.open();
    await this.states.opened(agentId, this.context);
  }

  async close(): Promise<void> {
    if (this.context) await this.states.closing(agentId, this.context, 'closed');
    this.context = undefined;
  }

  async get(other: Pc): Promise<void> {
    const { unit } = other;
    if (!unit || (this.unit && (unit.at - this.unit.at || unit.pc - this.unit.pc) <= 0)) return;
    const isSame = this.unit?.d === unit.d;
    this.unit = unit;
    if (isSame) return;
    const place = other.states.files.record(agentId).waiting ? 'waiting' : 'base';
    const text = (await other.states.files.text(agentId, place)) ?? '';
    if (await this.states.take(agentId, text)) this.#stamp(unit.at + 1);
    else this.unit = { ...unit, d: this.states.current(agentId)?.d ?? '' };
  }
}

export async function meet(pcs: Pc[]): Promise<void> {
  for (let round = 0; round < 3; round++) for (const a of pcs) for (const b of pcs) if (a !== b) await a.get(b);
}
