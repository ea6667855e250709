import { batch, signal } from '@preact/signals';
import type { FarLines } from './far-lines.ts';
import { isSending, isSettled, type Line, lineOrder, newestSeq } from './line.ts';

export const pageSize = 60;

/** Pages that are short only because the lines before them could not be read. */
export const brokenOff = new WeakSet<readonly unknown[]>();

export function reachesStart(page: readonly Line[]): boolean {
  return page.length < pageSize && !brokenOff.has(page);
}

/** Reads the newest page, or the one before a line's number. */
type ReadPage = (beforeSeq?: number) => Promise<Line[]>;

/** One chat's lines, without gaps, merged from pages of history, pushed lines and the outbox. */
export class ChatLines {
  readonly lines = signal<readonly Line[]>([]);
  /** The history has been read back to its start. */
  readonly complete = signal(false);
  /** Nothing was missed since the link last opened. */
  readonly current = signal(false);
  /** What lists show in place of these lines, once the person was led far back. */
  readonly far = signal<FarLines | undefined>(undefined);
  /** The lines are a page of history; before that they are only what the chat list shows. */
  hasPage = false;
  #firstSeq?: number;
  #reading?: Promise<void>;
  /** What was put, or removed (nothing), while the newest page is being read. */
  #liveChanges?: Map<string, Line | undefined>;

  constructor(private readonly readPage: ReadPage) {}

  get isReading(): boolean {
    return this.#reading !== undefined;
  }

  put(given: Line): void {
    const lines = this.lines.peek();
    const line = isSending(given) ? { ...given, seq: newestSeq(lines) } : given;
    if (isSettled(line)) this.#liveChanges?.set(line.id, line);
    const index = lines.findLastIndex(({ id }) => id === line.id);
    if (index >= 0) this.lines.value = lines.with(index, line).sort(lineOrder);
    else if (!this.#wouldOpenGap(line)) this.lines.value = [...lines, line].sort(lineOrder);
  }

  remove(lineId: string): void {
    const lines = this.lines.peek();
    // A local line also goes because another tab has sent it, and then the page that is being read brings the stored one.
    if (!lines.some((line) => line.id === lineId && isSending(line))) this.#liveChanges?.set(lineId, undefined);
    this.lines.value = lines.filter(({ id }) => id !== lineId);
  }

  /** Fills a chat that has nothing yet with lines from an earlier visit. True when it took them. */
  seed(cached: readonly Line[]): boolean {
    const lines = this.lines.peek();
    if (cached.length === 0 || this.current.peek() || lines.some(isSettled)) return false;
    this.hasPage = cached.length > 1;
    this.lines.value = keepPendingLines(cached.toSorted(lineOrder), lines);
    return true;
  }

  /** Takes the lines that lead up to these. False while there is a gap between, and they stay apart. */
  joinOlder({ lines, complete }: Pick<ChatLines, 'lines' | 'complete'>): boolean {
    const newest = this.lines.peek();
    const first = newest.find(isSettled)?.seq ?? Infinity;
    if (newestSeq(lines.peek()) < first) return false;
    const older = lines.peek().filter(({ seq }) => seq < first);
    if (older.length === 0) return true;
    this.#firstSeq = older[0]?.seq;
    batch(() => {
      this.complete.value = complete.peek();
      this.lines.value = [...older, ...newest];
    });
    return true;
  }

  /** Lets go of all settled lines but the newest `count`; older ones come back by pages. */
  trim(count: number): void {
    const lines = this.lines.peek();
    const surplus = lines.findLastIndex(isSettled) + 1 - count;
    if (surplus <= 0) return;
    this.#firstSeq = undefined;
    this.hasPage &&= count >= pageSize;
    batch(() => {
      this.complete.value = false;
      this.lines.value = lines.slice(surplus);
    });
  }

  /** Replaces the settled lines by the newest page. Callers at the same time share one read. */
  loadLatest(): Promise<void> {
    this.#reading ??= this.#readLatest().finally(() => {
      this.#reading = this.#liveChanges = undefined;
    });
    return this.#reading;
  }

  /** Gives the number of lines added. */
  async loadOlder(): Promise<number> {
    const oldest = this.lines.peek().find(isSettled);
    if (!oldest || this.complete.peek()) return 0;
    const page = (await this.readPage(oldest.seq)).sort(lineOrder);
    const lines = this.lines.peek();
    // A fresh read has replaced the lines meanwhile: this page no longer joins them.
    if (lines.find(isSettled)?.seq !== oldest.seq) return 0;
    this.#firstSeq = page[0]?.seq ?? oldest.seq;
    batch(() => {
      this.complete.value = reachesStart(page);
      this.lines.value = [...page, ...lines];
    });
    return page.length;
  }

  async #readLatest(): Promise<void> {
    const changes = new Map<string, Line | undefined>();
    this.#liveChanges = changes;
    const page = (await this.readPage()).sort(lineOrder);
    const complete = reachesStart(page);
    this.#firstSeq = page[0]?.seq;
    this.hasPage = true;

    const fresh = new Map(page.map((line) => [line.id, line]));
    for (const [id, line] of changes) {
      if (!line) fresh.delete(id);
      else if (complete || line.seq >= (this.#firstSeq ?? 0)) fresh.set(id, line);
    }
    batch(() => {
      this.lines.value = keepPendingLines([...fresh.values()].sort(lineOrder), this.lines.peek());
      this.complete.value = complete;
      this.current.value = true;
    });
  }

  /** Lines from before the first one held come in only by whole pages. */
  #wouldOpenGap(line: Line): boolean {
    const firstSeq = this.#firstSeq ?? this.lines.peek().find(isSettled)?.seq ?? 0;
    return isSettled(line) && line.seq < firstSeq && !this.complete.peek();
  }
}

function keepPendingLines(fresh: Line[], old: readonly Line[]): Line[] {
  const pending = old.filter((line) => isSending(line) && !fresh.some(({ id }) => id === line.id));
  return [...fresh, ...pending.map((line) => ({ ...line, seq: newestSeq(fresh) }))];
}
