import { toJson } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { isSplitThread } from '../../../common/threads.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { ForgetPrint, KnownCopies, Twin } from '../../memory/knowledge/copies.ts';
import { forgetCopiesHere } from '../../memory/knowledge/forget-everywhere.ts';
import type { Services } from '../../services.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';
import { allThreads } from '../../turns/ledger/thread-store.ts';
import { importRunRecords, type RunRecords, runRecords } from './run-records.ts';

const restoreMs = 10 * secondMs;
/** Of the places in a thread, each PC has every so-many-th stretch to itself while it cannot see the others. */
const stretch = 1000;
const stretches = 16;
const atOnce = 50;
const maxAnswerBytes = 2 * 1024 * 1024;
const fetchMs = 30 * secondMs;
/** Its original is on the PC that it came from. The ledger gives it out to nobody when its reason says so. */
const fromElsewhere = `c.${sentBy} IS NOT NULL AND c.ref GLOB 'item:*' AND coalesce(c.mark_reason, '') NOT IN ('blocked', 'unverified')`;

/** What was forgotten here, by the PC that still has to be told. */
const namespace = 'sync.ledger.forget';
/** The other PC answers once no agent knows the words any more, and is asked anew after a failure. */
const callMs = 10 * minuteMs;
const maxTexts = 64;
const maxChars = 200;

/** What belongs to agents' records beyond their rows: the originals that are on other PCs, and what is to be forgotten there. */
export class LedgerSync {
  readonly forgets: Forgets;
  /** By agent and thread: the fetching that goes on. */
  readonly #fetching = new Map<string, Promise<unknown>>();

  constructor(private readonly services: Services) {
    this.forgets = new Forgets(services);
  }

  start(): () => void {
    const { devices, bus } = this.services;
    devices.register('sync.ledger', (params, caller) => this.#answer(params, caller));
    return bus.on('device.upserted', ({ id, status }) => {
      if (status === 'revoked') this.forgets.drop(id);
      else if (status === 'online') void this.forgets.catchUp(id);
    });
  }

  /** The agent goes on here while the PC that it comes from is away, which may write rows of its own meanwhile. */
  leaveRoom(agentId: string): void {
    const own = (this.services.pcs.self()?.n ?? 0) % stretches;
    for (const store of allThreads(this.services)) {
      if (store.agentId !== agentId || isSplitThread(store.thread)) continue;
      let next = Math.floor(store.nextPlace() / stretch) + 1;
      while (next % stretches !== own) next++;
      store.leaveRoom(next * stretch);
    }
  }

  /** What the agent's context shows and has not come with it. */
  fetchFor(agentId: string): Promise<unknown> {
    return this.#fetch(agentId);
  }

  /** Brings the originals of items here, for as long as a caller can wait. */
  async restore(agentId: string, items: ThreadItems): Promise<void> {
    await waitAtMost(restoreMs, this.#fetch(agentId, items));
  }

  /** Where the original of an item is, when that is not here. */
  whereabouts(agentId: string, thread: string, itemId: string): string | undefined {
    const { pcs, devices } = this.services;
    const [missing] = missingRunItems(this.services, agentId, { thread, itemIds: [itemId] });
    if (!missing) return undefined;
    const name = pcs.nameOf(missing.sender) || missing.sender;
    if (!devices.isOnline(missing.sender)) return `The original is on ${name}, which is not reachable right now.`;
    void this.#fetch(agentId, { thread, itemIds: [itemId] });
    return `The original is on ${name}; it is on its way here – I ask for ${itemId} again in a moment.`;
  }

  #fetch(agentId: string, among?: ThreadItems): Promise<unknown> {
    const key = JSON.stringify([agentId, among]);
    const fetch = async () => {
      const wanted = missingRunItems(this.services, agentId, among);
      if (wanted.length > 0) await fetchRunItems(this.services, agentId, wanted);
    };
    const going =
      this.#fetching.get(key) ??
      guardedAsync(this.services.log, 'record originals not fetched', fetch, { agentId }).finally(() =>
        this.#fetching.delete(key),
      );
    this.#fetching.set(key, going);
    return going;
  }

  async #answer(given: unknown, caller: string): Promise<unknown> {
    const { pcs, numbers } = this.services;
    if (!pcs.isOwnPc(caller)) throw new OstrelError('forbidden', 'This PC takes no record request from that PC.');
    const params = asObject(given);
    if (params.op === 'fetch') {
      await numbers.journalFollowed();
      return answerRunItems(this.services, params);
    }
    if (params.op === 'forget') return this.forgets.answer(params);
    throw new OstrelError('bad_request', 'Unknown record sync request.');
  }
}

/** The run items that rows of the agent point at and that are not here: of the named items, or of all that are not hidden. */
function missingRunItems({ db }: Pick<Services, 'db'>, agentId: string, among?: ThreadItems): Wanted[] {
  const sql = `SELECT substr(c.ref, 6) AS runItemId, c.${sentBy} AS sender FROM context_items c
    WHERE c.agent_id = :agentId AND ${fromElsewhere} AND NOT EXISTS (SELECT 1 FROM run_items i WHERE i.id = substr(c.ref, 6))
      AND iif(:thread IS NULL, c.state <> 'hidden',
        c.conversation_id = :thread AND c.item_id IN (SELECT value FROM json_each(:itemIds)))`;
  const { thread = null, itemIds = [] } = among ?? {};
  return db.all<Wanted & Record<string, unknown>>(sql, { agentId, thread, itemIds: toJson(itemIds) });
}

interface ThreadItems {
  thread: string;
  itemIds: readonly string[];
}

/** Asks the PC that each came from, then the person's others. Gives the run items that came. */
async function fetchRunItems(services: Services, agentId: string, wanted: readonly Wanted[]): Promise<void> {
  const { pcs, devices, db, log } = services;
  const first = new Set(wanted.map(({ sender }) => sender));
  const online = pcs.own().filter(({ id }) => devices.isOnline(id));
  const isMissing = (id: string) => db.get('SELECT 1 FROM run_items WHERE id = ?', [id]) === undefined;
  for (const { id: pcId } of online.sort((a, b) => Number(first.has(b.id)) - Number(first.has(a.id)))) {
    const missing = [...new Set(wanted.map(({ runItemId }) => runItemId))].filter(isMissing);
    const ask = async () => {
      for (let at = 0; at < missing.length; at += atOnce) {
        const params = { op: 'fetch', agentId, ids: missing.slice(at, at + atOnce) };
        const answer = asObject(await devices.call(pcId, 'sync.ledger', params, { timeoutMs: fetchMs }));
        db.tx(() => importRunRecords(services, answer, { from: pcId }));
      }
    };
    await guardedAsync(log, 'run items not fetched', ask, { agentId, peer: pcId });
  }
  await fetchOutputs(services, wanted);
}

/** For another of the person's PCs: those of the agent's own runs, as many as fit into one answer. */
function answerRunItems({ db }: Pick<Services, 'db'>, params: JsonObject): { ok: true } & RunRecords {
  const ids = (Array.isArray(params.ids) ? params.ids : []).filter((id) => typeof id === 'string' && id.length <= 200);
  const sql = `SELECT i.id FROM run_items i JOIN runs r ON r.id = i.run_id
    WHERE i.id IN (SELECT value FROM json_each(?)) AND r.agent_id = ?`;
  const own = db.all<{ id: string }>(sql, [toJson(ids.slice(0, atOnce)), asText(params.agentId)]);
  const { runs, items } = runRecords(
    db,
    own.map(({ id }) => id),
  );
  let size = Buffer.byteLength(toJson({ runs, items }));
  while (size > maxAnswerBytes && items.length > 0) size -= Buffer.byteLength(toJson(items.pop())) + 1;
  return { ok: true, runs, items };
}

/** The whole of the outputs that the journal has cut. */
async function fetchOutputs({ db, files, log }: Services, wanted: readonly Wanted[]): Promise<void> {
  const sql = `SELECT data ->> '$.outputBlob' AS file FROM run_items WHERE id IN (SELECT value FROM json_each(?))`;
  for (const { file } of db.all(sql, [toJson(wanted.map(({ runItemId }) => runItemId))])) {
    if (file) await guardedAsync(log, 'output of a run item not fetched', () => files.local(asText(file)));
  }
}

interface Wanted {
  runItemId: string;
  /** The PC that sent the row. */
  sender: string;
}

/** What the person has forgotten leaves the contexts of the agents on their other PCs too, however long these are away. */
class Forgets {
  constructor(private readonly services: Services) {}

  send(copies: KnownCopies): void {
    const { pcs, devices, kv, clock, db } = this.services;
    const own = pcs.own();
    db.tx(() => {
      for (const { id } of own) kv.set(namespace, `${id}/${newId('fg', clock.now())}`, copies, clock.now());
    });
    for (const { id } of own) if (devices.isOnline(id)) void this.catchUp(id);
  }

  /** Tells the PC what it has missed. */
  async catchUp(pcId: string): Promise<void> {
    const { kv, devices, log } = this.services;
    for (const { key, value: print } of kv.list<KnownCopies>(namespace, `${pcId}/`)) {
      try {
        await devices.call(pcId, 'sync.ledger', { op: 'forget', print }, { timeoutMs: callMs });
      } catch (error) {
        return log.info('forget not sent yet', { peer: pcId, error: errorText(error) });
      }
      kv.delete(namespace, key);
    }
  }

  drop(pcId: string): void {
    this.services.kv.deletePrefix(namespace, `${pcId}/`);
  }

  async answer(params: JsonObject): Promise<{ ok: true; items: number }> {
    const given = asObject(params.print);
    const versions = asObjects(given.versions).slice(0, maxTexts).map(readPrint);
    const copies = {
      ...readPrint(given),
      versions: versions.filter(hasWords),
      names: readTexts(given.names),
      // An older version sends none.
      twins: asObjects(given.twins).slice(0, maxTexts).map(readTwin),
    };
    const isEmpty = !hasWords(copies) && copies.versions.length === 0 && copies.names.length === 0;
    return { ok: true, items: isEmpty ? 0 : await forgetCopiesHere(this.services, copies) };
  }
}

function readPrint({ ids, words }: JsonObject): ForgetPrint {
  return { ids: readTexts(ids), words: readTexts(words) };
}

function readTwin({ forgotten, stays }: JsonObject): Twin {
  return { forgotten: readTexts(forgotten), stays: readTexts(stays) };
}

function hasWords({ ids, words }: ForgetPrint): boolean {
  return ids.length + words.length > 0;
}

function readTexts(value: unknown): string[] {
  const isFit = (text: unknown) => typeof text === 'string' && text.trim() !== '' && text.length <= maxChars;
  return (Array.isArray(value) ? value : []).filter(isFit).slice(0, maxTexts);
}
