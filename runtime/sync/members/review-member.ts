import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import { readsAt, readsFrom } from '../../visibility/chat-access.ts';
import { readableTasksFilter } from '../../visibility/readable-tasks.ts';
import { agentsVisibleTo } from '../../visibility/visible-agents.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { bringRecord } from './bring-agent-home.ts';
import type { GivenRecords } from './given-records.ts';
import { plansForMembers, plansOf } from './plans-for-members.ts';
import type { ReadChats } from './read-chats.ts';
import { stampAnew } from './stamp-anew.ts';

type Key = Pick<SyncUnitWire, 'k' | 'id'>;

const linesAtOnce = 2000;

interface Review {
  peer: SyncPeer;
  personId: string;
  isPc: boolean;
  given: GivenRecords;
  reads: ReadChats;
  isFresh: boolean;
}

/** Gives a member's device what became readable to them, and takes back what is so no longer. */
export async function reviewMember(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'sync' | 'agents' | 'accounts' | 'people'>,
  review: Review,
): Promise<void> {
  const { db, sync } = services;
  const { peer, personId, reads, isFresh } = review;
  sync.records.settle();
  const chats = db.all<{ id: string; from: number }>(
    `SELECT c.id, ${readsFrom} AS "from" FROM conversations c, people p WHERE p.id = ? AND ${readsFrom} IS NOT NULL`,
    [personId],
  );
  const changed = ['agents', 'conversations', 'tasks', 'accounts'].flatMap((kind) =>
    changedFor(services, review, kind, chats),
  );
  if (changed.length > 0 && !(await sync.links.send(peer.id, changed))) return;
  // The sign-in of a plan comes after it, and goes with it.
  const signIns = changed.flatMap(({ k, id }) => (k === 'accounts' ? { k: 'logins', id } : []));
  // A device that gave one up counts it as held.
  for (const signIn of signIns) stampAnew(services, signIn, sync.records.units.get('logins', signIn.id)?.at ?? 0);
  if (signIns.length > 0 && !(await sync.links.send(peer.id, signIns))) return;

  const readable = new Set(chats.map(({ id }) => id));
  for (const id of reads.list(peer)) if (!readable.has(id)) reads.note(peer, id, undefined);
  for (const { id, from } of chats) {
    if (reads.from(peer, id) === from) continue;
    if (!isFresh && !(await sendLines(services, peer, id, personId))) return;
    reads.note(peer, id, from);
  }
  await bringRecord(services, peer);
}

/**
 * Records that the device lacks though they are readable, or has though they are not. After a restore here, another PC of the
 * company may have brought back an older version than the device was given.
 */
function changedFor(
  services: Pick<Services, 'db' | 'kv' | 'sync' | 'agents' | 'accounts' | 'people'>,
  { peer, personId, isPc, given }: Review,
  k: string,
  chats: { id: string }[],
): Key[] {
  const { units } = services.sync.records;
  if (k === 'accounts' && !isPc) return [];
  const readable = new Set(k === 'conversations' ? chats.map(({ id }) => id) : readableIds(services, k, personId));
  const had = given.list(peer, k);
  const isOlder = (id: string) => (had.get(id)?.at ?? 0) > (units.get(k, id)?.at ?? Infinity);
  // Versions before 0.3.55 gave the plans to every PC, and noted nothing of that.
  const unnoted = (k === 'accounts' ? plansForMembers(services) : [])
    .map(({ id }) => id)
    .filter((id) => !had.has(id) && !readable.has(id));
  const wrong = [
    ...[...readable].filter((id) => had.get(id)?.gone !== undefined || !had.has(id) || isOlder(id)),
    ...[...had].flatMap(([id, { gone }]) => (gone || readable.has(id) ? [] : id)),
    ...unnoted,
  ];
  return wrong.flatMap((id) => {
    const unit = units.get(k, id);
    if (!unit || unit.gone) return [];
    if (had.get(id)?.v === unit.v || isOlder(id) || unnoted.includes(id))
      stampAnew(services, { k, id }, Math.max(had.get(id)?.at ?? 0, unit.at));
    return { k, id };
  });
}

function readableIds(
  services: Pick<Services, 'db' | 'kv' | 'agents' | 'accounts' | 'people'>,
  kind: string,
  personId: string,
): string[] {
  const { db, agents, people } = services;
  if (kind === 'accounts') return plansOf(services, personId).map(({ id }) => id);
  if (kind === 'agents') {
    const reader = people.repo.get(personId);
    return reader
      ? agents
          .list({ includeArchived: true })
          .filter(agentsVisibleTo(db, reader))
          .map(({ id }) => id)
      : [];
  }
  const { sql, params } = readableTasksFilter(personId);
  return db.all<{ id: string }>(`SELECT t.id FROM tasks t WHERE ${sql}`, params).map(({ id }) => id);
}

/** In the order of the chat, so that they are numbered alike there. */
async function sendLines(
  { db, sync }: Pick<Services, 'db' | 'sync'>,
  peer: SyncPeer,
  chatId: string,
  personId: string,
): Promise<boolean> {
  for (let seq = 0; ; ) {
    const lines = db.all<{ id: string; seq: number }>(
      `SELECT m.id, m.seq FROM people p, conversations c JOIN messages m ON m.conversation_id = c.id
       WHERE p.id = ? AND c.id = ? AND m.seq > ? AND ${readsAt('m.created_at')} ORDER BY m.seq LIMIT +?`,
      [personId, chatId, seq, linesAtOnce],
    );
    const last = lines.at(-1);
    if (!last) return true;
    const keys = lines.map(({ id }) => ({ k: 'messages', id }));
    if (!(await sync.links.send(peer.id, keys))) return false;
    seq = last.seq;
  }
}
