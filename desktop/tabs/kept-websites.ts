import type { KeptWebsite, WebsiteNews } from '../../common/records/side-tabs.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';

/** What pages, other devices and people did to the tabs. */
export interface OthersChange {
  opened: KeptWebsite[];
  moved: KeptWebsite[];
  closed: KeptWebsite[];
}

interface Options {
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe' | 'connected'>;
  onChange(change: OthersChange): void;
  timers?: Timers;
}

interface Untold {
  what: 'opened' | 'moved' | 'closed';
  front?: boolean;
}

/** Pages move on by themselves, some of them all the time. */
const movesMs = 500;
const againMs = 5_000;

/**
 * The websites that are open, as the runtime keeps them. What happens in the window holds here at once, and is told until
 * the runtime has taken it: it may be restarting.
 */
export class KeptWebsites {
  readonly #timers: Timers;
  #websites = new Map<string, KeptWebsite>();
  readonly #untold = new Map<string, Untold>();
  #timer?: unknown;
  #telling?: Promise<void>;
  #isAsked = false;
  #isFollowing = false;

  constructor(private readonly options: Options) {
    this.#timers = options.timers ?? unrefTimers;
  }

  /** At every start of the runtime. */
  async start(): Promise<void> {
    const { rpc } = this.options;
    if (!this.#isFollowing) {
      this.#isFollowing = true;
      rpc.on('tabs.changed', () => void this.refresh());
      await rpc.subscribe('system');
    }
    await this.refresh();
  }

  list(): KeptWebsite[] {
    return [...this.#websites.values()];
  }

  get(id: string): KeptWebsite | undefined {
    return this.#websites.get(id);
  }

  /** Of one that is there already, only that it comes to the front. */
  open(website: KeptWebsite, front: boolean): void {
    const { id } = website;
    const isKnown = this.#websites.has(id);
    if (isKnown && !front) return;
    if (!isKnown) this.#websites.set(id, website);
    this.#tell(id, { what: isKnown ? (this.#untold.get(id)?.what ?? 'moved') : 'opened', front });
  }

  move(id: string, url: string): void {
    const website = this.#websites.get(id);
    if (!website || website.url === url) return;
    this.#websites.set(id, { ...website, url });
    const { what = 'moved', front } = this.#untold.get(id) ?? {};
    this.#untold.set(id, { what, front });
    this.#timer ??= this.#timers.set(() => void this.refresh(), movesMs);
  }

  close(id: string): void {
    if (this.#websites.delete(id)) this.#tell(id, { what: 'closed' });
  }

  /** Tells what is new, and hears what others did until now. */
  refresh(): Promise<void> {
    this.#isAsked = true;
    this.#telling ??= this.#exchange().finally(() => (this.#telling = undefined));
    return this.#telling;
  }

  #tell(id: string, news: Untold): void {
    this.#untold.set(id, news);
    void this.refresh();
  }

  async #exchange(): Promise<void> {
    while (this.#isAsked && this.options.rpc.connected) {
      this.#isAsked = false;
      this.#timers.clear(this.#timer);
      this.#timer = undefined;
      const told = new Map(this.#untold);
      try {
        const { websites } = await this.options.rpc.call('tabs.websites', this.#news(told));
        for (const [id, news] of told) this.#taken(id, news);
        this.#take(websites);
      } catch {
        // The next start asks again; so does this one, for a file that somebody is writing.
        this.#timer ??= this.#timers.set(() => void this.refresh(), againMs);
        return;
      }
    }
  }

  /** Whatever is new since then is told by itself: somebody may close the tab before. */
  #taken(id: string, told: Untold): void {
    const now = this.#untold.get(id);
    if (now === told) this.#untold.delete(id);
    else if (now?.what === 'opened') this.#untold.set(id, { ...now, what: 'moved' });
  }

  #news(told: ReadonlyMap<string, Untold>): WebsiteNews {
    const ids = (what: Untold['what']) => [...told].flatMap(([id, news]) => (news.what === what ? id : []));
    const websites = (what: Untold['what']) => ids(what).flatMap((id) => this.#websites.get(id) ?? []);
    const moved = [...websites('moved'), ...websites('opened')].map(({ id, url }) => ({ id, url }));
    const front = [...told].flatMap(([id, news]) => (news.front ? id : []));
    return { opened: websites('opened'), moved, closed: ids('closed'), front };
  }

  #take(stored: readonly KeptWebsite[]): void {
    const before = this.#websites;
    const after = new Map(stored.map((website) => [website.id, website]));
    for (const [id, { what }] of this.#untold) {
      const here = before.get(id);
      const there = after.get(id);
      if (what === 'closed') after.delete(id);
      else if (here && there) after.set(id, { ...there, url: here.url });
      else if (here && what === 'opened') after.set(id, here);
    }
    this.#websites = after;
    const list = [...after.values()];
    const change = {
      opened: list.filter(({ id }) => !before.has(id)),
      moved: list.filter(({ id, url }) => before.has(id) && before.get(id)?.url !== url),
      closed: [...before.values()].filter(({ id }) => !after.has(id)),
    };
    if (Object.values(change).some((some) => some.length > 0)) this.options.onChange(change);
  }
}
