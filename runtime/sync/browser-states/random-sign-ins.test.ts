import { EventEmitter } from 'node:events';
import type { BrowserContext } from 'playwright-core';
import { expect, test } from 'vitest';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { BrowserState } from './browser-state.ts';
import { BrowserStates } from './browser-states.ts';

const agentId = 'ag_mara';
// For a long run: AGENTS=20000 FIRST_AGENT=1000 npx vitest run --project modules runtime/sync/browser-states/random
const [count, first] = [Number(process.env.AGENTS ?? 25), Number(process.env.FIRST_AGENT ?? 1)];

/** A browser profile without a browser. It tells only of the sites that were visited since it was opened. */
class Profile {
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
      addCookies: async () => {},
      storageState: async () => this.#state(),
      setStorageState: async ({ cookies, origins }: BrowserState) => {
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
    if (place === 'cookie') return void (value ? this.cookies.set(site, value) : this.cookies.delete(site));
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
class Pc {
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
    const org = { get: () => ({ id: agentId }) };
    const pcs = { self: () => ({ id: `pc${n}` }), own: () => own };
    const services = { org, pcs, host, paths: { data: tempFolder() }, log: memoryLog() };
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

async function meet(pcs: Pc[]): Promise<void> {
  for (let round = 0; round < 3; round++) for (const a of pcs) for (const b of pcs) if (a !== b) await a.get(b);
}

async function play(seed: number): Promise<string | undefined> {
  const random = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  let time = 1000;
  const pcs = [1, 2, 3].map((n) => new Pc(n, () => time));
  const wanted = new Map<string, string | undefined>();
  let at = pcs[0] as Pc;
  await at.open();
  for (let step = 0; step < 25; step++) {
    time += 10;
    const [site, place] = [pick(['shop', 'mail']), pick(['cookie', 'entry'] as const)];
    const kind = random(10);
    if (kind < 5) {
      const value = kind < 3 ? `v${step}` : undefined;
      at.profile.change(site, place, value);
      wanted.set(`${site} ${place}`, value);
    } else if (kind < 8) {
      await at.close();
      await at.open();
    } else {
      await at.close();
      await meet(pcs);
      at = pick(pcs);
      await at.open();
    }
  }
  await at.close();
  await meet(pcs);
  for (const pc of pcs) {
    await pc.open();
    for (const [name, value] of wanted) {
      const [site = '', place] = name.split(' ') as [string, 'cookie' | 'entry'];
      const found = pc.profile.get(site, place);
      if (found !== value) return `seed ${seed}: on PC ${pc.n} the ${name} is ${found}, not ${value}`;
    }
    await pc.close();
  }
  return undefined;
}

test('an agent that goes from PC to PC is signed in where it last signed in, and out where it signed out', async () => {
  for (let seed = first; seed < first + count; seed++) expect(await play(seed)).toBeUndefined();
}, 3_600_000);
