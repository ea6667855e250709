import type { Services } from '../services.ts';
import { FilesElsewhere } from './files/stored/files-elsewhere.ts';
import { FileGatherer } from './files/stored/gather-files.ts';
import { LoginRenewals } from './kinds/logins/login-renewals.ts';
import { syncKinds } from './kinds/sync-kinds.ts';
import { LedgerSync } from './ledger/ledger-sync.ts';
import { SyncLinks } from './links/sync-links.ts';
import { CompanyGates } from './members/company-gates.ts';
import { AgentMoves } from './moves/agent-moves.ts';
import { SyncRecords } from './records/sync-records.ts';

/** Makes the parts of company sync, which reach all other services. */
export function buildSync(services: Services): void {
  const { sync, outside } = services;
  // In tests, this PC may have an older version of the app.
  const unknown = outside.env.TAMSEL_UNKNOWN_SYNC_KIND;
  sync.records = new SyncRecords(
    services,
    syncKinds(services).filter(({ name }) => name !== unknown),
  );
  sync.gates = new CompanyGates(services);
  sync.links = new SyncLinks(services);
  sync.ledger = new LedgerSync(services);
  sync.moves = new AgentMoves(services);
  sync.renewals = new LoginRenewals(services);
  sync.elsewhere = new FilesElsewhere(services);
  sync.gatherer = new FileGatherer(services);
}
