import { dropUndefined } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { type Knowledge, knows } from '../../devices/known-since.ts';
import { joinedOrders, ordersMark } from '../../org/delivery/call-orders.ts';
import type { SecurityRequest } from '../../security/requests/pending-requests.ts';
import type { Services } from '../../services.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';
import { morningMarks } from '../../tasks/watch/morning-pass.ts';
import { idleMark } from '../../turns/check-ins/idle-record.ts';

/** By PC: what it has yet to confirm. */
const namespace = 'move.along';

interface Luggage {
  agentId: string;
  /** Those of the security gate that are open. */
  questions: SecurityRequest[];
  marks: JsonObject;
  /** How often its reminders have come that come a number of times. */
  runs: Record<string, number>;
}

/**
 * What goes with an agent to another of the person's PCs beside its record. A question left behind could be answered only
 * while the PC that asked is there, and would be asked again on the next one; without its marks, the agent would be woken
 * there again for what it was told already.
 */
export class CarriedAlong {
  constructor(private readonly services: Services) {}

  async leave(agentId: string, pcId: string): Promise<void> {
    guarded(this.services.log, 'an agent left things behind', () => this.#pack(agentId, pcId), { agentId });
    await this.send(pcId);
  }

  async send(pcId: string): Promise<void> {
    const { kv, sync, devices, log } = this.services;
    const send = async () => {
      const waiting = kv.list<Luggage>(namespace, `${pcId}/`);
      if (waiting.length === 0 || !devices.isOnline(pcId)) return;
      sync.records.toDisk();
      const along = waiting.map(({ value }) => value);
      if (!(await sync.links.after(pcId, 'sync.wakes', { wakes: [], along }))) return;
      for (const { key } of waiting) kv.delete(namespace, key);
    };
    await guardedAsync(log, 'what goes with an agent was not sent', send, { peer: pcId });
  }

  receive(along: unknown): void {
    for (const luggage of asObjects(along)) this.#keep(luggage);
  }

  /** The agent goes on elsewhere, and that PC may never be back. */
  takeBack(pcId: string): void {
    const { kv, pcs, db } = this.services;
    for (const { key, value } of kv.list<Luggage>(namespace, `${pcId}/`)) {
      if (!value || pcs.agentElsewhere(value.agentId) === pcId) continue;
      db.tx(() => {
        kv.delete(namespace, key);
        this.#keep({ ...value });
      });
    }
  }

  #keep({ agentId: given, questions, marks, runs }: JsonObject): void {
    const { agents, security, pcs, db, kv, clock } = this.services;
    const agentId = asText(given);
    if (!agents.get(agentId)) return;
    for (const { name, place, join } of marksOf(agentId)) {
      const [value, here] = [asObject(marks)[name], kv.get(...place)];
      // Those made here are newer: the agent may have been taken over before its PC came back.
      if (value !== undefined && (here === undefined || join))
        kv.set(...place, join ? join(value, here) : value, clock.now());
    }
    security.takeUp(agentId, questions);
    new ScheduleStore(db).takeUpRuns(agentId, asObject(runs));
    const pcId = pcs.agentElsewhere(agentId);
    if (pcId) db.afterCommit(() => void this.leave(agentId, pcId));
  }

  #pack(agentId: string, pcId: string): void {
    const { db, kv, security, clock, pcs } = this.services;
    const pc = pcs.store.get(pcId);
    // A member is asked on their own PC what agents may do there, and the firm takes no questions from it.
    if (!pc || !pcs.isOwnPc(pcId)) return;
    // An older app would take it without a word, and lose it.
    if (!knows(pc, 'luggage')) return;
    db.tx(() => {
      const known = marksOf(agentId).filter(({ since }) => knows(pc, since));
      const marks: JsonObject = dropUndefined(
        Object.fromEntries(known.map(({ name, place }) => [name, kv.get(...place)])),
      );
      for (const { place } of known) kv.delete(...place);
      const runs = new ScheduleStore(db).runsMade(agentId);
      const luggage: Luggage = { agentId, questions: security.letGo(agentId), marks, runs };
      kv.set(namespace, `${pcId}/${newId('move', clock.now())}`, luggage, clock.now());
    });
  }
}

interface Mark {
  name: string;
  place: readonly [ns: string, key: string];
  /** It stays here when the agent goes to a PC that does not know it yet. */
  since: Knowledge;
  /** For one that holds what was made on either PC. */
  join?(came: unknown, here: unknown): unknown;
}

function marksOf(agentId: string): Mark[] {
  const first = Object.entries({ ...morningMarks(agentId), idle: idleMark(agentId) });
  return [
    ...first.map(([name, place]): Mark => ({ name, place, since: 'luggage' })),
    { name: 'orders', place: ordersMark(agentId), since: 'callOrders', join: joinedOrders },
  ];
}
