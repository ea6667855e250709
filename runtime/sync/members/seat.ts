import { humanId, isPersonId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';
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
  personId?: string;
  /** Its person leads the company, but nothing here proves that it isn't a member's PC: it is handed nothing. */
  isUnproven?: true;
  /** Who sits there, as the company's records name them. */
  who: string;
}

interface SeatRow {
  user: number;
  kind: string;
  ref: string;
  isCeo: number;
  wasMember: number;
  holdsCompany: number;
  isUndated: number;
}

/** What this PC joined as. Of a CEO's, all that lies there is the company's, and stays that when they no longer lead. */
const marks = { member: 'member-since', company: 'company-since' } as const;

const since = "CASE WHEN p.id IS NULL THEN u.facts ->> '$.roleSince' ELSE coalesce(p.scopes ->> '$.since', 0) END";

const joinedAs = "EXISTS (SELECT 1 FROM kv WHERE ns = 'sync' AND key = ? AND value = CAST(d.added_at AS TEXT))";

/**
 * The owner's devices keep the company's records, and so do the PCs of other CEOs. On a phone a CEO is a person of their
 * own, and a PC that joined as a member's stays one until it joins anew: whoever is made a CEO later has private chats there.
 */
export function seatOf(db: Database, device: number): Seat | undefined {
  const row = db.get<SeatRow>(
    `SELECT u.n AS user, d.kind, u.ref,
       CASE WHEN p.id IS NULL THEN u.facts ->> '$.role' ELSE p.scopes ->> '$.role' END IS 'ceo' AS isCeo,
       d.added_at < ${since} OR (d.self AND ${joinedAs}) AS wasMember,
       d.self AND ${joinedAs} AS holdsCompany,
       ${since} IS NULL AND NOT d.self AS isUndated
     FROM devices d JOIN users u ON u.n = d.user_n LEFT JOIN people p ON p.id = u.ref
     WHERE d.n = ?`,
    [marks.member, marks.company, device],
  );
  if (!row) return undefined;
  const { user, kind, ref, isCeo, wasMember, holdsCompany } = row;
  const isPc = kind === 'pc';
  const isCompanys = ref === humanId || (isPc && (holdsCompany === 1 || (isCeo === 1 && wasMember !== 1)));
  if (!isCompanys) return { device, user, isPc, who: ref, personId: ref };
  const isUnproven = ref !== humanId && row.isUndated === 1 && !hasBroughtRecords(db, device);
  return { device, user, isPc, who: ref, ...(isUnproven && { isUnproven }) };
}

/** Only a PC of the company does. Versions before 0.3.61 don't say since when somebody leads. */
function hasBroughtRecords(db: Database, device: number): boolean {
  const sql = `SELECT 1 FROM devices d JOIN kv ON kv.value = json_quote(d.id) WHERE d.n = ? AND kv.ns = 'sync.origin' LIMIT 1`;
  return db.get(sql, [device]) !== undefined;
}

export function keepsCompany(db: Database, device: number): boolean {
  const seat = seatOf(db, device);
  return seat?.isPc === true && !seat.personId;
}

/**
 * As whom this PC's person stands in the records that lie here. Only where somebody else leads the company with the owner, and
 * has all of it on a PC of their own, is that not "human".
 */
export function personHere(db: Database): string {
  const device = db.get<{ n: number }>('SELECT n FROM devices WHERE self')?.n;
  const seat = device === undefined ? undefined : seatOf(db, device);
  return seat && !seat.personId && isPersonId(seat.who) ? seat.who : humanId;
}

/** Written down as this PC joins, for its person's place may change. */
export function rememberSeat({ db, kv, clock, numbers }: Pick<Services, 'db' | 'kv' | 'clock' | 'numbers'>): void {
  const self = numbers.device(numbers.self()?.device ?? 0);
  const isKnown = Object.values(marks).some((mark) => self && kv.get('sync', mark) === self.addedAt);
  if (!self || isKnown || numbers.user(self.user)?.ref === humanId) return;
  kv.set('sync', seatOf(db, self.n)?.personId ? marks.member : marks.company, self.addedAt, clock.now());
}
