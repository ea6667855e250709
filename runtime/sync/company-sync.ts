import { notBuilt } from '../not-built.ts';
import type { PieceServer } from './files/pieces/piece-servers.ts';
import type { SyncLinks } from './links/sync-links.ts';
import type { SyncRecords } from './records/sync-records.ts';
import type { SyncGates } from './sync-gates.ts';

/** Keeps the company alike on all of its devices. Each part reaches the others through `services.sync`. */
export class CompanySync {
  records = notBuilt<SyncRecords>('sync.records');
  gates = notBuilt<SyncGates>('sync.gates');
  links = notBuilt<SyncLinks>('sync.links');
  /** By the `op` with which other PCs ask for a file. */
  readonly pieceServers = new Map<string, PieceServer>();
}
