import { humanId } from '../../../common/ids.ts';
import type { Database } from '../../storage/database.ts';

/**
 * Whose app runs on a device. In the company's records "human" is the owner, on a member's devices it is that member:
 * without a `person` the device keeps the company's own records.
 */
export interface Seat {
  device: number;
  user: number;
  isPc: boolean;
  /** The id of the member's entry. */
  person?: string;
}

interface SeatRow {
  user: number;
  kind: string;
  ref: string;
  role: string | null;
}

/** The owner's devices and the PCs of other CEOs keep the company's records. On a phone a CEO is a person of their own. */
export function seatOf(db: Database, device: number): Seat | undefined {
  const row = db.get<SeatRow>(
    `SELECT u.n AS user, d.kind, u.ref,
       CASE WHEN p.id IS NULL THEN u.facts ->> '$.role' ELSE p.scopes ->> '$.role' END AS role
     FROM devices d JOIN users u ON u.n = d.user_n LEFT JOIN people p ON p.id = u.ref
     WHERE d.n = ?`,
    [device],
  );
  if (!row) return undefined;
  const { user, kind, ref, role } = row;
  const isPc = kind === 'pc';
  const isCompanys = ref === humanId || (isPc && role === 'ceo');
  return { device, user, isPc, ...(!isCompanys && { person: ref }) };
}
