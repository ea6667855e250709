import type { Services } from '../services.ts';
import { syncKinds } from './kinds/sync-kinds.ts';
import { LedgerSync } from './ledger/ledger-sync.ts';
import { AgentMoves } from './moves/agent-moves.ts';
import { SyncRecords } from './records/sync-records.ts';

/** Starts company sync once the device network stands. Gives what stops it, in the other order. */
export function startSync(services: Services): () => void {
  const { sync } = services;
  sync.records = new SyncRecords(services, syncKinds(services));
  sync.ledger = new LedgerSync(services);
  sync.moves = new AgentMoves(services);
  const stops = [sync.ledger.start(), sync.moves.start()];
  return () => {
    for (const stop of stops.splice(0).reverse()) stop();
  };
}
