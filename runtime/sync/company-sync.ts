import type { PieceServer } from './files/pieces/file-piece-servers.ts';
import type { FilesElsewhere } from './files/stored/files-elsewhere.ts';
import type { FileGatherer } from './files/stored/gather-files.ts';
import type { LoginRenewals } from './kinds/logins/login-renewals.ts';
import type { LedgerSync } from './ledger/ledger-sync.ts';
import type { SyncLinks } from './links/sync-links.ts';
import type { WaitingPile } from './members/piles.ts';
import type { AgentMoves } from './moves/agent-moves.ts';
import type { SyncRecords } from './records/sync-records.ts';
import type { SyncGates } from './sync-gates.ts';

/**
 * Keeps the company alike on all of its devices. Each part reaches the others through `services.sync`; `buildSync` makes
 * them once the other services stand.
 */
export class CompanySync {
  records!: SyncRecords;
  gates!: SyncGates;
  links!: SyncLinks;
  ledger!: LedgerSync;
  moves!: AgentMoves;
  renewals!: LoginRenewals;
  elsewhere!: FilesElsewhere;
  gatherer!: FileGatherer;
  /** By the `op` with which other PCs ask for a file. */
  readonly pieceServers = new Map<string, PieceServer>();
  /** By the member who left it. */
  readonly piles = new Map<string, WaitingPile>();
}
