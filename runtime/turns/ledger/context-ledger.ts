import { asText } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { withoutSecrets } from '../../../common/redaction/mask-strings.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { atOnce, inTurns, type Turns } from '../../../machine/in-turns.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { tokensForChars } from '../../engines/shared/tokens-for-chars.ts';
import type { Services } from '../../services.ts';
import { threadOfTurn } from '../../visibility/colleague-turn.ts';
import { type ContextItem, forGood, isLive, totalCost } from './context-item.ts';
import { forgetChat, forgetLine, quotedTo } from './forget-lines.ts';
import { forgetWords, type WordsToForget, watchForRemovals } from './forgetting.ts';
import { type Mark, markedItem } from './item-marks.ts';
import { type Original, originalOf } from './original.ts';
import { type Entry, readLedgerEntry } from './read-entry.ts';
import type { AttemptRecord } from './record/attempt-record.ts';
import { itemTitle } from './record/item-title.ts';
import { allThreads, ThreadStore } from './thread-store.ts';

const maxDeletions = 100;
const itemsAtOnce = 200;
const maxEntries = 500;

/** What each agent has read, said and done, whichever engine ran it. An engine's context is rebuilt from it. */
export class ContextLedger {
  readonly windows: WindowSizes;
  /** The attempts that are being recorded, by run. */
  readonly recording = new Map<string, AttemptRecord>();
  #forgetting: Promise<unknown> = Promise.resolve();
  /** The latest deletions in chats. */
  readonly #deletions: { at: number; work?(): Turns<void> }[] = [];

  constructor(private readonly services: Services) {
    this.windows = new WindowSizes(services.clock);
  }

  start(): void {
    this.services.bus.on('run.item', (item) => {
      if (isCheckpoint(item)) this.#checkpoint(item);
      else this.recording.get(item.runId)?.journalled(item);
    });
    this.services.bus.on('run.upserted', ({ id, endedAt }) => endedAt && this.recording.delete(id));
    watchForRemovals(this.services);
    maskNewSecrets(this.services);
  }

  store(agentId: string, thread: string): ThreadStore {
    return new ThreadStore(this.services, agentId, thread);
  }

  /** The run's items are being recorded, or its agent's context still shows some of them. */
  holds(runId: string): boolean {
    if (this.recording.has(runId)) return true;
    const shown = this.#storeOfRun(runId)?.shown() ?? [];
    return shown.some((item) => item.runId === runId);
  }

  /** All of them, the hidden ones too. A turn reads `entries` instead, whose cost does not grow with age. */
  items(agentId: string, thread: string): ContextItem[] {
    return atOnce(this.itemsInTurns(agentId, thread));
  }

  *itemsInTurns(agentId: string, thread: string): Turns<ContextItem[]> {
    const { secrets } = this.services;
    const items: ContextItem[] = [];
    for (const item of this.store(agentId, thread).all()) {
      const condensed = item.condensed && secrets.redact(item.condensed);
      items.push({ ...item, title: secrets.redact(item.title), condensed });
      yield;
    }
    return items;
  }

  /** What the context is to hold now. The texts are masked on their way into an engine. */
  entries(agentId: string, thread: string): Entry[] {
    const store = this.store(agentId, thread);
    return store.shown().map((item) => readLedgerEntry(this.services, store, item));
  }

  /** The same in slices, for a thread may hold thousands. */
  async readEntries(store: ThreadStore): Promise<Entry[]> {
    const { services } = this;
    const read = function* (): Turns<Entry[]> {
      const entries: Entry[] = [];
      for (const item of store.shown()) {
        entries.push(readLedgerEntry(services, store, item));
        yield;
      }
      return entries;
    };
    const entries = await inTurns(read());
    // What was deleted or forgotten meanwhile must not come back.
    const places = new Set(store.places());
    return entries.filter(({ order }) => places.has(order));
  }

  original(agentId: string, thread: string, itemId: string): Original | undefined {
    const store = this.store(agentId, thread);
    const item = store.get(itemId);
    return item && !isLive(item) ? originalOf(this.services, readLedgerEntry(this.services, store, item)) : undefined;
  }

  /** Gives the items it changed. All marks of a call are made `by` the same. */
  mark(agentId: string, thread: string, marks: readonly Mark[]): ContextItem[] {
    const { db, secrets } = this.services;
    const store = this.store(agentId, thread);
    const by = marks[0]?.by;
    if (!by) return [];
    return db.tx(() => {
      const turn = store.head().turns;
      const items = store.named(marks.map(({ itemId }) => itemId));
      let keptTokens = marks.some(({ keep }) => keep) ? tokensKeptForGood(store.keptForGood()) : 0;
      const changed = marks.flatMap((mark) => {
        const item = items.get(mark.itemId);
        const condensed = mark.condensed && secrets.redact(mark.condensed);
        const next = item && markedItem(item, { ...mark, condensed }, { turn, keptTokens });
        if (!next) return [];
        keptTokens += tokensKeptForGood([next]) - tokensKeptForGood([item]);
        items.set(next.itemId, next);
        return next;
      });
      if (changed.length > 0) store.saveMarks(changed, by);
      return changed;
    });
  }

  /** Keeps the run's checkpoints whole for good, and gives their ids. */
  handover(agentId: string, thread: string, runId: string): string[] {
    // Inside a transaction the notes have not been announced yet.
    for (const note of this.services.runs.items(runId, { kinds: ['note'] }).filter(isCheckpoint))
      this.#checkpoint(note);
    const store = this.store(agentId, thread);
    const checkpoints = store.shown().filter((item) => item.kind === 'checkpoint' && item.runId === runId);
    for (const item of checkpoints) store.update({ ...item, pinnedUntil: forGood });
    return checkpoints.map(({ itemId }) => itemId);
  }

  /**
   * Copies what is in play in a thread, up to the last item of a run, into one that is still empty. Gives the number of
   * items copied. The live sections come along: a history that begins alike is found in the provider's cache. Calls that
   * are still open stay behind.
   */
  fork(agentId: string, fromThread: string, toThread: string, upToRunId?: string): number {
    const [from, to] = [this.store(agentId, fromThread), this.store(agentId, toThread)];
    return this.services.db.tx(() => {
      if (to.inPlay().length > 0) return 0;
      const all = from.inPlay();
      const last = all.findLastIndex(({ runId }) => runId !== undefined && runId === upToRunId);
      const open = this.#openCalls(upToRunId);
      const items = (last < 0 ? all : all.slice(0, last + 1)).filter(({ ref }) => !open.has(ref));
      for (const item of items) to.insert(item, from.wording(item.itemId));
      to.reindex(items);
      return items.length;
    });
  }

  /**
   * Drops every item of every agent that holds a copy of the words, and carries out what else forgets them: no turn begins
   * before both are done. Gives the number of items, and nothing after a failure.
   */
  forget(words: WordsToForget, beside: Turns<void>): Promise<number | undefined> {
    const { services } = this;
    this.#noteDeletion();
    return this.#clear(function* () {
      yield* beside;
      return yield* forgetWords(services, words);
    });
  }

  /** Drops the copies of a deleted line, those that quote it among them. */
  forgetLine(line: Message, by: string): void {
    this.#forgetInTurns(() => forgetLine(this.services, line, by));
  }

  /** Those to whom a chat's lines were quoted. Once it is deleted, nobody can tell. */
  readersOf({ id, createdAt, lastMessageAt }: Conversation): string[] {
    return quotedTo(this.services, id, true, createdAt, lastMessageAt);
  }

  forgetChat(chat: Conversation, readers: string[]): void {
    this.#forgetInTurns(() => forgetChat(this.services, chat, readers));
  }

  /** Grows with each. */
  deletions = 0;

  /** Whether anything was deleted in a chat, or forgotten, since then. */
  deletedSince(time: number): boolean {
    return this.#deletions.some(({ at }) => at >= time);
  }

  /** For what a run was handed, and read only after it was deleted. */
  forgetAgain(runId: string): void {
    const since = this.services.runs.get(runId)?.startedAt ?? 0;
    for (const { at, work } of this.#deletions) if (work && at >= since) void this.#clear(work);
  }

  /** Until then a turn could begin with what was just deleted. */
  async forgotten(): Promise<void> {
    await this.#forgetting;
  }

  /** What is a day old is gone at once; old and large contexts take their time. */
  #forgetInTurns(work: () => Turns<void>): void {
    this.#noteDeletion(work);
    void this.#clear(work);
  }

  #noteDeletion(work?: () => Turns<void>): void {
    this.deletions++;
    this.#deletions.push({ at: this.services.clock.now(), work });
    this.#deletions.splice(0, this.#deletions.length - maxDeletions);
  }

  #clear<Result>(work: () => Turns<Result>): Promise<Result | undefined> {
    const done = guardedAsync(this.services.log, 'deleted words not forgotten', () => inTurns(work()));
    this.#forgetting = Promise.all([this.#forgetting, done]);
    return done;
  }

  /** What the items of a running turn's unanswered calls refer to. */
  #openCalls(runId = ''): Set<string | undefined> {
    const isRunning = this.recording.has(runId);
    const calls = isRunning ? this.services.runs.items(runId, { kinds: ['tool_call'], brief: true }) : [];
    return new Set(calls.map(({ id }) => `item:${id}`));
  }

  #checkpoint(note: RunItem): void {
    const store = this.#storeOfRun(note.runId);
    if (store) recordCheckpoint(store, note);
  }

  #storeOfRun(runId: string): ThreadStore | undefined {
    const run = this.services.runs.get(runId);
    return run && this.store(run.agentId, threadOfTurn(this.services, { runId, split: run.splitId }));
  }
}

/** A value may be saved long after it was said. The ledger can be large, so it is gone through in small steps. */
function maskNewSecrets(services: Services): void {
  let passes = 0;
  const pass = async (number: number) => {
    const isWanted = () => number === passes && services.db.raw.open;
    await nextRound();
    for (const store of isWanted() ? allThreads(services) : []) {
      for (let before = Number.MAX_SAFE_INTEGER; before > 0 && isWanted(); await nextRound()) {
        const items = store.before(before, itemsAtOnce);
        for (const item of items) maskAnew(services, store, item);
        before = items.at(-1)?.order ?? 0;
      }
    }
  };
  services.secrets.observe(() => void guardedAsync(services.log, 'context not masked anew', () => pass(++passes)));
}

function maskAnew({ secrets }: Services, store: ThreadStore, item: ContextItem): void {
  const wording = store.wording(item.itemId);
  const text = wording.text && secrets.redact(wording.text);
  const kept = withoutSecrets(wording.kept, (whole) => secrets.redact(whole));
  const condensed = item.condensed && secrets.redact(item.condensed);
  const title = text !== wording.text ? itemTitle(text ?? '') : secrets.redact(item.title);
  if (text !== wording.text || kept !== wording.kept) store.saveWording(item.itemId, { ...wording, text, kept });
  if (title !== item.title || condensed !== item.condensed) store.update({ ...item, title, condensed });
}

/**
 * What overflows have shown of models' windows. It holds for an hour, since the person may enlarge a local one, and
 * for one agent only: the size is partly a guess from that agent's own request.
 */
class WindowSizes {
  readonly #learned = new Map<string, { tokens: number; at: number }>();

  constructor(private readonly clock: Clock) {}

  get(key: string): number | undefined {
    const known = this.#learned.get(key);
    return known && Math.abs(this.clock.now() - known.at) < hourMs ? known.tokens : undefined;
  }

  learn(key: string, tokens: number): void {
    this.#learned.set(key, { tokens, at: this.clock.now() });
    keepNewest(this.#learned, maxEntries);
  }
}

function isCheckpoint({ kind, data }: RunItem): boolean {
  return kind === 'note' && data.checkpoint === true;
}

function tokensKeptForGood(items: readonly ContextItem[]): number {
  return totalCost(items.filter(({ kind, pinnedUntil }) => kind !== 'checkpoint' && pinnedUntil === forGood));
}

function recordCheckpoint(store: ThreadStore, { id, runId, data }: RunItem): void {
  const ref = `item:${id}`;
  if (store.withRef(ref).length > 0) return;
  const text = asText(data.text);
  store.append({ kind: 'checkpoint', runId, ref, title: itemTitle(text), tokens: tokensForChars(text.length) }, {});
}
