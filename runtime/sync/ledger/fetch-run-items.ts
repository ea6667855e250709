import { toJson } from '../../../common/columns.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';
import { importRunRecords, type RunRecords, runRecords } from './run-records.ts';

const atOnce = 50;
const maxAnswerBytes = 2 * 1024 * 1024;
const fetchMs = 30 * secondMs;
/** Its original is on the PC that it came from. The ledger gives it out to nobody when its reason says so. */
const fromElsewhere = `c.${sentBy} IS NOT NULL AND c.ref GLOB 'item:*' AND coalesce(c.mark_reason, '') NOT IN ('blocked', 'unverified')`;

interface Wanted {
  runItemId: string;
  /** The PC that sent the row. */
  sender: string;
}

/** The run items that rows of the agent point at and that are not here: of the named items, or of all that are not hidden. */
export function missingRunItems({ db }: Pick<Services, 'db'>, agentId: string, among?: ThreadItems): Wanted[] {
  const sql = `SELECT substr(c.ref, 6) AS runItemId, c.${sentBy} AS sender FROM context_items c
    WHERE c.agent_id = :agentId AND ${fromElsewhere} AND NOT EXISTS (SELECT 1 FROM run_items i WHERE i.id = substr(c.ref, 6))
      AND iif(:thread IS NULL, c.state <> 'hidden',
        c.conversation_id = :thread AND c.item_id IN (SELECT value FROM json_each(:itemIds)))`;
  const { thread = null, itemIds = [] } = among ?? {};
  return db.all<Wanted & Record<string, unknown>>(sql, { agentId, thread, itemIds: toJson(itemIds) });
}

export interface ThreadItems {
  thread: string;
  itemIds: readonly string[];
}

/** Asks the PC that each came from, then the person's others. Gives the run items that came. */
export async function fetchRunItems(services: Services, agentId: string, wanted: readonly Wanted[]): Promise<void> {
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
export function answerRunItems({ db }: Pick<Services, 'db'>, params: JsonObject): { ok: true } & RunRecords {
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
