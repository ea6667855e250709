import { clamp } from '../../../common/clamp.ts';
import type { HistoryEntry } from '../../../common/desktop/web-tab-record.ts';
import { asNumber, asObject, asObjects, asText } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { isSpaceKey } from '../../../common/records/side-tabs.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { LateWriter } from './late-writer.ts';

export interface ClosedTab {
  url: string;
  space: string;
}

interface Options {
  log(line: string): void;
  clock?: Clock;
  timers?: Timers;
}

const maxEntries = 5_000;
const maxClosed = 30;
const maxAgentsTitles = 300;
const maxTitle = 300;
/** Longer ones are no places that somebody looks for again. */
const maxAddress = 2_000;
const maxFileBytes = 2 * maxEntries * maxAddress;

/** The pages that the person opened, and the tabs that they closed last. Both outlive a crash. */
export class BrowserHistory {
  /** The oldest visit first. */
  readonly #entries: Map<string, HistoryEntry>;
  /** What pages that only agents opened are called. */
  readonly #agentsTitles: Map<string, string>;
  #closed: ClosedTab[];
  readonly #clock: Clock;
  readonly #file: LateWriter;

  constructor(path: string, { log, timers, clock = systemClock }: Options) {
    const { entries, closed, agentsTitles } = asObject(readJsonFile(path, maxFileBytes));
    this.#clock = clock;
    this.#entries = readEntries(entries);
    this.#agentsTitles = new Map(Object.entries(asObject(agentsTitles)).map(([url, title]) => [url, asText(title)]));
    this.#closed = asObjects(closed).flatMap(readClosed).slice(-maxClosed);
    const content = () => ({
      version: 1,
      entries: [...this.#entries.values()],
      agentsTitles: Object.fromEntries(this.#agentsTitles),
      closed: this.#closed.flatMap(({ url, space }) => readClosed({ url: cleanAddress(url), space })),
    });
    this.#file = new LateWriter(path, content, { log, timers });
  }

  visit(address: string, title: string): void {
    const url = cleanAddress(address);
    if (!url || url.length > maxAddress) return;
    const before = this.#entries.get(url);
    this.#entries.delete(url);
    const shownTitle = firstChars(title || before?.title || '', maxTitle);
    this.#entries.set(url, { url, title: shownTitle, at: this.#clock.now(), visits: (before?.visits ?? 0) + 1 });
    keepNewest(this.#entries, maxEntries);
    this.#file.changed();
  }

  /** Pages are named only after they were visited. */
  rename(address: string, title: string): void {
    const entry = this.#entries.get(cleanAddress(address) ?? '');
    const shownTitle = firstChars(title, maxTitle);
    if (!entry || !shownTitle || entry.title === shownTitle) return;
    entry.title = shownTitle;
    this.#file.changed();
  }

  /** An agent opened it: the person has not been there, and yet sees the tab. */
  nameAgents(address: string, title: string): void {
    const url = cleanAddress(address);
    const shownTitle = firstChars(title, maxTitle);
    if (!url || url.length > maxAddress || this.#agentsTitles.get(url) === shownTitle) return;
    this.#agentsTitles.delete(url);
    this.#agentsTitles.set(url, shownTitle);
    keepNewest(this.#agentsTitles, maxAgentsTitles);
    this.#file.changed();
  }

  titleOf(address: string): string {
    const url = cleanAddress(address) ?? '';
    return this.#entries.get(url)?.title || this.#agentsTitles.get(url) || '';
  }

  /** The newest first. */
  search(query: string, limit = 50): HistoryEntry[] {
    const words = query.toLowerCase().split(/\s+/).filter(Boolean);
    const found: HistoryEntry[] = [];
    const wanted = clamp(Math.floor(limit) || 50, 1, 200);
    for (const entry of [...this.#entries.values()].reverse()) {
      const text = `${entry.title}\n${entry.url}`.toLowerCase();
      if (words.every((word) => text.includes(word))) found.push({ ...entry });
      if (found.length === wanted) break;
    }
    return found;
  }

  clear(): Promise<void> {
    this.#entries.clear();
    this.#agentsTitles.clear();
    this.#closed = [];
    return this.#file.write();
  }

  noteClosed(tab: ClosedTab): void {
    if (!/^https?:\/\//i.test(tab.url)) return;
    this.#closed = [...this.#closed, tab].slice(-maxClosed);
    this.#file.changed();
  }

  /** The tab of the space that was closed last. It is then no longer among the closed ones. */
  takeClosed(space: string): ClosedTab | undefined {
    const tab = this.#closed.findLast((closed) => closed.space === space);
    if (!tab) return undefined;
    this.#closed = this.#closed.filter((closed) => closed !== tab);
    this.#file.changed();
    return tab;
  }

  flush(): void {
    this.#file.flush();
  }
}

function readEntries(stored: unknown): Map<string, HistoryEntry> {
  const entries = asObjects(stored).flatMap((entry): HistoryEntry[] => {
    const url = cleanAddress(asText(entry.url));
    const at = asNumber(entry.at);
    const visits = Math.max(1, Math.floor(asNumber(entry.visits) ?? 1));
    return url && at !== undefined ? [{ url, title: firstChars(asText(entry.title), maxTitle), at, visits }] : [];
  });
  const sorted = entries.sort((one, other) => one.at - other.at).slice(-maxEntries);
  return new Map(sorted.map((entry) => [entry.url, entry]));
}

function readClosed({ url, space }: Record<string, unknown>): ClosedTab[] {
  return typeof url === 'string' && typeof space === 'string' && isSpaceKey(space) ? [{ url, space }] : [];
}
