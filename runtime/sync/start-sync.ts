import { guarded } from '../../machine/log/log.ts';
import type { PeerMethod } from '../devices/company/company-rights.ts';
import type { Services } from '../services.ts';
import { rearmSchedules } from '../tasks/schedules/rearm-schedules.ts';
import { startFar } from './far/start-far.ts';
import { clearStoredHomes } from './files/home/clear-stored-homes.ts';
import { serveFiles } from './files/serve-files.ts';
import { LoginRenewals } from './kinds/logins/login-renewals.ts';
import { syncKinds } from './kinds/sync-kinds.ts';
import { LedgerSync } from './ledger/ledger-sync.ts';
import { followDevices } from './links/follow-devices.ts';
import { syncMethods } from './links/peer-methods.ts';
import { SyncLinks } from './links/sync-links.ts';
import { CatchUp } from './members/catch-up.ts';
import { CompanyGates } from './members/company-gates.ts';
import { AgentMoves } from './moves/agent-moves.ts';
import { SyncRecords } from './records/sync-records.ts';

/** Starts company sync once the device network stands. Gives what stops it, in the other order. */
export function startSync(services: Services): () => void {
  const { sync, devices: mesh, log } = services;
  // In tests, this PC may have an older version of the app.
  const unknown = services.outside.env.TAMSEL_UNKNOWN_SYNC_KIND;
  sync.records = new SyncRecords(
    services,
    syncKinds(services).filter(({ name }) => name !== unknown),
  );
  const gates = new CompanyGates(services);
  sync.gates = gates;
  sync.links = new SyncLinks(services);
  sync.ledger = new LedgerSync(services);
  sync.moves = new AgentMoves(services);
  sync.renewals = new LoginRenewals(services);
  for (const [name, method] of Object.entries(syncMethods(services))) mesh.register(name as PeerMethod, method);
  const placeSchedules = () => guarded(log, 'schedules not placed', () => rearmSchedules(services));
  // Each area that has to do with links joins them here, in the order in which its steps follow a link-up.
  const stops: (() => void)[] = [sync.links.join({ online: placeSchedules, offline: placeSchedules })];
  stops.push(serveFiles(services), clearStoredHomes(services), new CatchUp(services, gates).attach());
  stops.push(sync.ledger.start(), sync.moves.start(), startFar(services), followDevices(services));
  return () => {
    for (const stop of stops.splice(0).reverse()) stop();
  };
}
