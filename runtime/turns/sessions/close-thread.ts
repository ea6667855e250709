import { attempt } from '../../../common/attempt.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { engineIds } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { forgetSessionRecords } from './session-records.ts';

/** Those that hold a session or a context. */
export function openThreadsOfParts(db: Database): { agentId: string; thread: string }[] {
  const ofParts = "conversation_id >= 'split:' AND conversation_id < 'split;'";
  return db.all(
    `SELECT agent_id AS agentId, conversation_id AS thread FROM engine_sessions WHERE ${ofParts}
     UNION SELECT agent_id, conversation_id FROM context_items WHERE ${ofParts}`,
  );
}

/** For a thread that no turn will go on in: lets its sessions go at their engines, and its context in the ledger. */
export function closeThread(services: Services, agentId: string, thread: string): void {
  const { db, kv, log, clock, engines, accounts, ledger } = services;
  const sessions = new EngineSessionStore(db);
  const open = sessions.ofThread(agentId, thread);
  db.tx(() => {
    for (const { engine } of open) sessions.remove(agentId, thread, engine, clock.now());
    ledger.store(agentId, thread).clear();
    forgetSessionRecords(kv, agentId, thread);
  });
  for (const { engine: name, accountId = '', ref } of open) {
    const id = engineIds.find((known) => known === name);
    const engine = id && attempt(() => engines.get(id));
    const account = accounts.get(accountId);
    if (!engine?.unload || !account) continue;
    void guardedAsync(log, 'split session not unloaded', () => engine.unload?.(account, ref), { engine: id });
  }
}
