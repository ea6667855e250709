import { type Row, toJson } from '../../../common/columns.ts';
import type { Keepsake } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { wordings } from '../../storage/word-copies.ts';
import {
  type ContextItem,
  contextColumns,
  forGood,
  isLive,
  itemFromRow,
  kindLetters,
  rowOfItem,
} from './context-item.ts';

/** How an item stood in the request, where the message or run item that it points at cannot say. */
export interface Wording {
  text?: string;
  /** It began a message, or a further part of one. Else it went on with the text or the calls before it. */
  opens?: 'message' | 'part';
  /** The run item of a tool's call; the row points at the result. */
  callItemId?: string;
  /** The model called the tool by its own name, not through `tools.call`. */
  direct?: boolean;
  /** The marks of the chat lines that the text shows without their headers. */
  quotes?: string;
  /** Of the answer that it opened. */
  kept?: Keepsake;
}

interface ThreadHead {
  /** How many turns the thread has had, and the latest of them. */
  turns: number;
  runId?: string;
  /** Of the items up to the place `upTo`, only those at `places` are in play. A turn never reads the others. */
  upTo: number;
  places: number[];
  /** Something was hidden at some time. */
  folded?: boolean;
}

type NewItem = Pick<ContextItem, 'kind' | 'runId' | 'tokens' | 'title' | 'origin' | 'ref'>;

/** From one place in the thread to another, both included. */
interface Places {
  from: number;
  to: number;
}

const allPlaces: Places = { from: 0, to: Number.MAX_SAFE_INTEGER };
const within = '"order" BETWEEN :from AND :to';
const placesAtOnce = 1000;
const pageSize = 100;
const heads = 'context-head';
const inThread = 'agent_id = :agentId AND conversation_id = :thread';

/** The rows of one agent's thread, with their wordings and the thread's head. */
export class ThreadStore {
  readonly #key: string;

  constructor(
    private readonly services: Pick<Services, 'db' | 'kv' | 'clock'>,
    readonly agentId: string,
    readonly thread: string,
  ) {
    this.#key = `${agentId}|${thread}`;
  }

  /** Every item ever, oldest first. */
  all(): ContextItem[] {
    return this.#select('1').filter((item) => !isLive(item));
  }

  get(itemId: string): ContextItem | undefined {
    return this.#select('item_id = :itemId', { itemId })[0];
  }

  named(itemIds: readonly string[]): Map<string, ContextItem> {
    const items = this.#select('item_id IN (SELECT value FROM json_each(:itemIds))', { itemIds: toJson(itemIds) });
    return new Map(items.map((item) => [item.itemId, item]));
  }

  withRef(ref: string, { from, to }: Places = allPlaces): ContextItem[] {
    return this.#select(`ref = :ref AND ${within}`, { ref, from, to });
  }

  /** All that was recorded since, newest first, in pieces that are soon looked through. */
  *placesSince(time: number): Generator<Places> {
    const sql = `SELECT created_at FROM context_items WHERE ${inThread} AND "order" <= :to ORDER BY "order" DESC LIMIT 1`;
    for (let to = this.#lastPlace(); to > 0; to -= placesAtOnce) {
      const newest = this.services.db.get(sql, { ...this.#scope(), to });
      if (!newest || Number(newest.created_at) < time) return;
      yield { from: to - placesAtOnce + 1, to };
    }
  }

  ofRun(runId: string, { from, to }: Places = allPlaces): ContextItem[] {
    return this.#select(`run_id = :runId AND ${within}`, { runId, from, to });
  }

  /** Of the turns about a chat. */
  ofTurnsIn(chatId: string, { from, to }: Places): ContextItem[] {
    const condition = 'EXISTS (SELECT 1 FROM runs r WHERE r.id = run_id AND r.conversation_id = :chatId)';
    return this.#select(`${condition} AND ${within}`, { chatId, from, to });
  }

  /** What shows lines of a chat; also those that are deleted already. */
  ofLinesIn(chatId: string, { from, to }: Places): ContextItem[] {
    const condition = `ref LIKE 'msg:%'
      AND NOT EXISTS (SELECT 1 FROM messages m WHERE m.id = substr(ref, 5) AND m.conversation_id <> :chatId)`;
    return this.#select(`${condition} AND ${within}`, { chatId, from, to });
  }

  /** The texts that hold this one, and the calls whose output does, or may do so in the part that the journal lacks. */
  itemsWith(text: string, { from, to }: Places): ContextItem[] {
    const condition = `(
      EXISTS (SELECT 1 FROM kv WHERE ns = '${wordings}' AND key = :key || item_id AND instr(value, :text))
      OR EXISTS (SELECT 1 FROM run_items i WHERE i.id = substr(ref, 6)
        AND (instr(i.data, :text) OR i.data ->> '$.outputBlob' IS NOT NULL)))`;
    return this.#select(`${condition} AND ${within}`, { key: `${this.#key}|`, text, from, to });
  }

  /**
   * From a place on, oldest first: all that is stored of each item's text. Without a text, only reading the item tells it,
   * for the rest is in a file or elsewhere in the journal.
   */
  storedTexts(after: number, limit: number): { place: number; text: string | null }[] {
    const sql = `SELECT "order" AS place, CASE
        WHEN w.value ->> '$.text' IS NOT NULL THEN concat_ws(char(10), condensed, w.value)
        WHEN ref NOT LIKE 'item:%' OR i.kind = 'tool_call' THEN NULL
        WHEN i.kind = 'tool_result' AND (made.id IS NULL OR instr(i.data, '"outputBlob"')) THEN NULL
        ELSE concat_ws(char(10), condensed, w.value, made.data, i.data) END AS text
      FROM context_items c
      LEFT JOIN kv w ON w.ns = '${wordings}' AND w.key = :key || c.item_id
      LEFT JOIN run_items i ON i.id = substr(c.ref, 6)
      LEFT JOIN run_items made ON made.id = w.value ->> '$.callItemId'
      WHERE ${inThread} AND "order" > :after ORDER BY "order" LIMIT +:limit`;
    return this.services.db.all(sql, { ...this.#scope(), key: `${this.#key}|`, after, limit });
  }

  at(place: number): ContextItem | undefined {
    return this.#select('"order" = :place', { place })[0];
  }

  /** The calls that show or reword other items, from a script too. */
  contextCalls({ from, to }: Places): ContextItem[] {
    const condition = `kind = 'tool' AND EXISTS (
      SELECT 1 FROM kv JOIN run_items c ON c.id = kv.value ->> '$.callItemId'
      WHERE ns = '${wordings}' AND key = :key || item_id AND (c.name GLOB 'context.*' OR instr(c.data, 'context__')))`;
    return this.#select(`${condition} AND ${within}`, { key: `${this.#key}|`, from, to });
  }

  /** Newest first. */
  before(order: number, limit: number): ContextItem[] {
    const sql = `SELECT * FROM context_items WHERE ${inThread} AND "order" < :order ORDER BY "order" DESC LIMIT +:limit`;
    return this.services.db.all(sql, { ...this.#scope(), order, limit }).map(itemFromRow);
  }

  /** The items that the engine's context holds or is to hold. Their number is bound by the window, not by age. */
  inPlay(): ContextItem[] {
    return this.#inPlay('*').map(itemFromRow);
  }

  shown(): ContextItem[] {
    return this.inPlay().filter(({ state }) => state !== 'hidden');
  }

  /** What is shown after the last such item, oldest first. */
  shownSince(isBorder: (item: ContextItem) => boolean): ContextItem[] {
    const since: ContextItem[] = [];
    for (let before = Number.MAX_SAFE_INTEGER; ; ) {
      const page = this.before(before, pageSize);
      for (const item of page) {
        if (item.state === 'hidden') continue;
        if (isBorder(item)) return since;
        since.unshift(item);
      }
      if (page.length < pageSize) return since;
      before = page.at(-1)?.order ?? 0;
    }
  }

  /** Of the items in play. */
  places(): number[] {
    return this.#inPlay('"order"').map(({ order }) => Number(order));
  }

  keptForGood(): ContextItem[] {
    return this.#inPlay('*', `state <> 'hidden' AND pinned_until = ${forGood}`).map(itemFromRow);
  }

  head(): ThreadHead {
    return this.services.kv.get<ThreadHead>(heads, this.#key) ?? { turns: 0, upTo: 0, places: [] };
  }

  countTurn(runId: string): void {
    const head = this.head();
    if (head.runId !== runId) this.#saveHead({ ...head, turns: head.turns + 1, runId });
  }

  wording(itemId: string): Wording {
    return this.services.kv.get<Wording>(wordings, `${this.#key}|${itemId}`) ?? {};
  }

  saveWording(itemId: string, wording: Wording): void {
    this.services.kv.set(wordings, `${this.#key}|${itemId}`, wording, this.services.clock.now());
  }

  append(fields: NewItem, wording: Wording): ContextItem {
    const order = this.#lastPlace() + 1;
    const item: ContextItem = {
      ...fields,
      itemId: `${kindLetters[fields.kind]}${order}`,
      order,
      createdAt: this.services.clock.now(),
      state: 'keep',
      applied: 'keep',
    };
    this.insert(item, wording);
    return item;
  }

  insert(item: ContextItem, wording: Wording): void {
    const row = { agent_id: this.agentId, conversation_id: this.thread, ...rowOfItem(item) };
    const names = Object.keys(row);
    this.services.db.tx(() => {
      this.services.db.run(
        `INSERT INTO context_items (${names.map((name) => `"${name}"`)}) VALUES (${names.map((name) => `:${name}`)})`,
        row,
      );
      this.saveWording(item.itemId, wording);
    });
  }

  /** For anything but a mark. */
  update(item: ContextItem): void {
    const cells = changingCells(item);
    this.services.db.run(
      `UPDATE context_items SET ${cells.map(([name]) => `${name} = :${name}`)} WHERE ${inThread} AND item_id = :itemId`,
      { ...this.#scope(), ...Object.fromEntries(cells), itemId: item.itemId },
    );
  }

  /** In one statement, since a fold may mark thousands. */
  saveMarks(items: readonly ContextItem[], by: string): void {
    const [first] = items;
    if (!first) return;
    const columns = changingCells(first).map(([name]) => name);
    const rows = items.map((item) => [item.itemId, ...changingCells(item).map(([, value]) => value)]);
    this.services.db.run(
      `WITH marks AS MATERIALIZED (
         SELECT ${['id', ...columns].map((name, n) => `value ->> ${n} AS ${name}`)} FROM json_each(:rows)
       )
       UPDATE context_items SET ${columns.map((name) => `${name} = marks.${name}`)}, marked_by = :by, marked_at = :now
       FROM marks WHERE ${inThread} AND item_id = marks.id`,
      { ...this.#scope(), rows: toJson(rows), by, now: this.services.clock.now() },
    );
    this.reindex(items);
  }

  /** The engine's context is made anew, so it shows these as they are marked. */
  markApplied(items: readonly ContextItem[]): void {
    const sql = `UPDATE context_items SET applied = state
      WHERE ${inThread} AND item_id IN (SELECT value FROM json_each(:itemIds))`;
    this.services.db.run(sql, { ...this.#scope(), itemIds: toJson(items.map(({ itemId }) => itemId)) });
    this.reindex([]);
  }

  /** After any writing of rows but by `ledger.mark`: a turn reads only what is in play. */
  reindex(changed: readonly ContextItem[]): void {
    const head = this.head();
    const places = new Set([...this.places(), ...changed.filter(isInPlay).map(({ order }) => order)]);
    const folded = head.folded || changed.some(({ state }) => state === 'hidden');
    this.#saveHead({ ...head, upTo: this.#lastPlace(), places: [...places], folded });
  }

  remove(items: readonly ContextItem[]): void {
    const { db, kv } = this.services;
    db.tx(() => {
      for (const { itemId } of items) {
        db.run(`DELETE FROM context_items WHERE ${inThread} AND item_id = :itemId`, { ...this.#scope(), itemId });
        kv.delete(wordings, `${this.#key}|${itemId}`);
      }
    });
  }

  clear(): void {
    const { db, kv } = this.services;
    db.tx(() => {
      db.run(`DELETE FROM context_items WHERE ${inThread}`, this.#scope());
      kv.deletePrefix(wordings, `${this.#key}|`);
      kv.delete(heads, this.#key);
    });
  }

  /** Never below the head's: a new item in the place of a removed one would be out of play. */
  #lastPlace(): number {
    const last = this.services.db.get(`SELECT max("order") AS n FROM context_items WHERE ${inThread}`, this.#scope());
    return Math.max(Number(last?.n ?? 0), this.head().upTo);
  }

  /** Where nothing stands, nor ever did. */
  nextPlace(): number {
    return this.#lastPlace() + 1;
  }

  isFree(place: number): boolean {
    return this.at(place) === undefined;
  }

  /** Leaves its place and id to a row that came from another PC. */
  moveToEnd(itemId: string): void {
    const order = this.nextPlace();
    const newId = `${itemId[0]}${order}`;
    const sql = `UPDATE context_items SET item_id = :newId, "order" = :order WHERE ${inThread} AND item_id = :itemId`;
    this.services.db.run(sql, { ...this.#scope(), newId, order, itemId });
    this.saveWording(newId, this.wording(itemId));
    this.services.kv.delete(wordings, `${this.#key}|${itemId}`);
    this.arrived(newId);
  }

  /** An item that others have written stands among those that a turn reads. */
  arrived(itemId: string): void {
    const item = this.get(itemId);
    const { upTo, places, folded } = this.head();
    const isMissed = item && isInPlay(item) && item.order <= upTo && !places.includes(item.order);
    if (isMissed || (item?.state === 'hidden' && !folded)) this.reindex([item]);
  }

  /** For the items of a PC that is away: those made here from now on stand behind them, and have other ids. */
  leaveRoom(upTo: number): void {
    this.reindex([]);
    this.#saveHead({ ...this.head(), upTo: Math.max(upTo, this.#lastPlace()) });
  }

  /** The thread has had so many turns on another PC, by which the items are kept that a turn brought back. */
  countTurns(turns: number): void {
    const head = this.head();
    if (turns > head.turns) this.#saveHead({ ...head, turns });
  }

  #saveHead(head: ThreadHead): void {
    this.services.kv.set(heads, this.#key, head, this.services.clock.now());
  }

  #inPlay(columns: string, condition = 'TRUE'): Row[] {
    const { upTo, places } = this.head();
    const sql = (place: string) => `SELECT ${columns} FROM context_items WHERE ${inThread} AND ${place}
      AND (state <> 'hidden' OR applied <> 'hidden') AND ${condition} ORDER BY "order"`;
    return [
      ...this.services.db.all(sql('"order" IN (SELECT value FROM json_each(:places))'), {
        ...this.#scope(),
        places: toJson(places),
      }),
      ...this.services.db.all(sql('"order" > :upTo'), { ...this.#scope(), upTo }),
    ];
  }

  #select(condition: string, params: Record<string, string | number> = {}): ContextItem[] {
    const sql = `SELECT * FROM context_items WHERE ${inThread} AND ${condition} ORDER BY "order"`;
    return this.services.db.all(sql, { ...this.#scope(), ...params }).map(itemFromRow);
  }

  #scope() {
    return { agentId: this.agentId, thread: this.thread };
  }
}

export function allThreads(services: Pick<Services, 'db' | 'kv' | 'clock'>): ThreadStore[] {
  const stores: ThreadStore[] = [];
  const sql = `SELECT agent_id, conversation_id FROM context_items WHERE (agent_id, conversation_id) > (?, ?)
    ORDER BY agent_id, conversation_id LIMIT 1`;
  for (let last: [string, string] = ['', '']; ; ) {
    // Each is one step into the index, where DISTINCT reads every item.
    const row = services.db.get(sql, last);
    if (!row) return stores;
    last = [String(row.agent_id), String(row.conversation_id)];
    stores.push(new ThreadStore(services, ...last));
  }
}

function changingCells(item: ContextItem) {
  return Object.entries(rowOfItem(item)).filter(
    ([name]) => contextColumns[name as keyof typeof contextColumns].changes,
  );
}

function isInPlay({ state, applied }: ContextItem): boolean {
  return state !== 'hidden' || applied !== 'hidden';
}
