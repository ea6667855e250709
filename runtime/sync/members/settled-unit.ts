import { toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import type { Arrival } from '../kinds/sync-kind.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { stampAnew } from './stamp-anew.ts';
import { idApart } from './taken-lines.ts';

/**
 * Between PCs of the company: what one of them has settled for good stands, however late the other's version is. It then
 * goes out anew from here.
 */
export function settledUnit(
  services: Pick<Services, 'db' | 'sync' | 'people'>,
  unit: SyncUnitWire,
  from: SyncPeer,
): SyncUnitWire {
  if (unit.k === 'people') return stillRemoved(services, withLatestRole(services, withPlans(services, unit)));
  return unit.k === 'messages' ? withBothLines(services, unit, from) : unit;
}

/** Versions before 0.3.55 leave out whether the person has the plans, which would give them. */
function withPlans(services: Pick<Services, 'db' | 'sync'>, unit: SyncUnitWire): SyncUnitWire {
  if (!unit.s) return unit;
  const scopes = services.db.get('SELECT scopes FROM people WHERE id = ?', [unit.id])?.scopes;
  const [ours, theirs] = [scopes, unit.s.scopes].map((text) => asObject(tryParseJson(asText(text))));
  if (ours?.plans === undefined || theirs?.plans !== undefined) return unit;
  stampAnew(services, unit, unit.at);
  return { ...unit, s: { ...unit.s, scopes: toJson({ ...theirs, plans: ours.plans }) } };
}

/** Whoever changes a person on a PC that has not heard of their new role gives them no former one back. */
function withLatestRole(services: Pick<Services, 'db' | 'sync'>, unit: SyncUnitWire): SyncUnitWire {
  const scopes = services.db.get('SELECT scopes FROM people WHERE id = ?', [unit.id])?.scopes;
  if (!unit.s || !isLaterRole(scopes, unit.s.scopes)) return unit;
  stampAnew(services, unit, unit.at);
  return { ...unit, s: { ...unit.s, scopes: asText(scopes) } };
}

function isLaterRole(here: unknown, there: unknown): boolean {
  const [ours, theirs] = [here, there].map((scopes) => asObject(tryParseJson(asText(scopes))));
  // An older app makes somebody a member without saying when.
  const isUndated = theirs?.since === undefined && theirs?.role !== 'ceo';
  return !isUndated && (asNumber(ours?.since) ?? 0) > (asNumber(theirs?.since) ?? 0);
}

/** Who was removed comes back only where somebody has let them in since. */
function stillRemoved(services: Pick<Services, 'db' | 'sync' | 'people'>, unit: SyncUnitWire): SyncUnitWire {
  const person = services.people.repo.get(unit.id);
  if (!unit.s || person?.status !== 'revoked' || unit.s.status === 'revoked') return unit;
  if (person.revokedAt !== undefined && (asNumber(unit.s.joined_at) ?? 0) > person.revokedAt) return unit;
  stampAnew(services, unit, unit.at);
  return { ...unit, s: { ...unit.s, status: 'revoked', revoked_at: person.revokedAt ?? unit.at } };
}

/**
 * A member can give their line the id of somebody else's, on a PC that lacks that one. Both stay: that of the later author
 * goes on under an id that every PC makes alike.
 */
function withBothLines(services: Pick<Services, 'db' | 'sync'>, unit: SyncUnitWire, from: SyncPeer): SyncUnitWire {
  const kind = services.sync.records.kind('messages');
  if (!unit.s || !kind || kind.isOutside || !kind.has(unit.id)) return unit;
  const here = kind.read(unit.id);
  if (!here || here.author_id === unit.s.author_id) return unit;
  if (rank(here) < rank(unit.s)) {
    stampAnew(services, unit, unit.at);
    return apart(unit.id, unit.s, unit);
  }
  moveApart(services, here, idApart(unit.id, asText(here.author_id)), { from, at: unit.at, v: unit.v, first: false });
  return unit;
}

/** The line goes on under that id. */
export function moveApart(
  { db, sync }: Pick<Services, 'db' | 'sync'>,
  line: JsonObject,
  id: string,
  arrival: Arrival,
): void {
  const kind = sync.records.kind('messages');
  if (!kind || kind.isOutside || kind.has(id)) return;
  kind.write(id, { ...line, id }, arrival, false);
  db.afterCommit(() => kind.emit(id, arrival, false));
}

function apart(lineId: string, line: JsonObject, unit: SyncUnitWire): SyncUnitWire & { s: JsonObject } {
  const id = idApart(lineId, asText(line.author_id));
  return { ...unit, id, s: { ...line, id } };
}

/** The owner's line is never the one that moves. */
function rank({ author_id }: JsonObject): string {
  return author_id === humanId ? '' : asText(author_id);
}
