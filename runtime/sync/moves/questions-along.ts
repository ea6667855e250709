import { newId } from '../../../common/ids.ts';
import { asObjects, asText } from '../../../common/json.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { linkRole } from '../../devices/link-role.ts';
import type { LeftRequests } from '../../security/requests/pending-requests.ts';
import type { Services } from '../../services.ts';

/** By PC: what it has yet to confirm. */
const namespace = 'move.questions';

/**
 * An agent's open security questions, and what the person has allowed it once, go with it to another of the person's PCs.
 * Left behind, a question could be answered only while the PC that asked is there, and would be asked again on the next one.
 */
export class QuestionsAlong {
  constructor(private readonly services: Services) {}

  async leave(agentId: string, pcId: string): Promise<void> {
    guarded(this.services.log, 'questions not sent along', () => this.#pack(agentId, pcId), { agentId });
    await this.send(pcId);
  }

  async send(pcId: string): Promise<void> {
    const { kv, sync, devices, log } = this.services;
    const send = async () => {
      const waiting = kv.list<LeftRequests>(namespace, `${pcId}/`);
      if (waiting.length === 0 || !devices.isOnline(pcId)) return;
      sync.records.toDisk();
      const asks = waiting.map(({ value }) => value);
      if (!(await sync.links.after(pcId, 'sync.wakes', { wakes: [], asks }))) return;
      for (const { key } of waiting) kv.delete(namespace, key);
    };
    await guardedAsync(log, 'questions not sent along', send, { peer: pcId });
  }

  receive(asks: unknown): void {
    for (const left of asObjects(asks)) this.#keep(asText(left.agentId), left);
  }

  /** The agent goes on elsewhere, and that PC may never be back. */
  takeBack(pcId: string): void {
    const { kv, pcs, db } = this.services;
    for (const { key, value } of kv.list<LeftRequests>(namespace, `${pcId}/`)) {
      if (!value || pcs.agentElsewhere(value.agentId) === pcId) continue;
      db.tx(() => {
        kv.delete(namespace, key);
        this.#keep(value.agentId, value);
      });
    }
  }

  #keep(agentId: string, left: unknown): void {
    const { org, security, pcs, db } = this.services;
    if (!org.get(agentId)) return;
    security.takeUp(left);
    const pcId = pcs.agentElsewhere(agentId);
    if (pcId) db.afterCommit(() => void this.leave(agentId, pcId));
  }

  #pack(agentId: string, pcId: string): void {
    const { db, kv, security, clock, pcs } = this.services;
    const pc = pcs.store.get(pcId);
    // A member is asked on their own PC what agents may do there.
    if (!pc || linkRole(pc) === 'employee') return;
    db.tx(() => {
      const left = security.letGo(agentId);
      if (left) kv.set(namespace, `${pcId}/${newId('ask', clock.now())}`, left, clock.now());
    });
  }
}
