import type { Services } from '../services.ts';
import { startFar } from './far/start-far.ts';
import { syncKinds } from './kinds/sync-kinds.ts';
import { SyncRecords } from './records/sync-records.ts';

/** Starts company sync once the device network stands. Gives what stops it, in the other order. */
export function startSync(services: Services): () => void {
  const { sync } = services;
  sync.records = new SyncRecords(services, syncKinds(services));
  const stops: (() => void)[] = [startFar(services)];
  return () => {
    for (const stop of stops.splice(0).reverse()) stop();
  };
}
