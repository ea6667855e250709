import { agentIdsOf } from '../../../common/chats/members.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { noteEmployerFacts } from '../../org/people/colleagues.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { colleagueReadsFrom, readsAt, readsFrom } from '../../visibility/chat-access.ts';
import { readableTasksFilter } from '../../visibility/readable-tasks.ts';
import { agentsVisibleTo } from '../../visibility/visible-agents.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { endWhatNobodyHas } from './awaited-records.ts';
import { bringAgentHome, bringRecord } from './bring-agent-home.ts';
import type { CompanyGates } from './company-gates.ts';
import type { CompanyRecords } from './company-records.ts';
import { forgetDevice, type GivenRecords } from './given-records.ts';
import { plansForMembers, plansOf } from './plans-for-members.ts';
import { ReadChats } from './read-chats.ts';
import { rememberSeat } from './seat.ts';
import { stampAnew } from './stamp-anew.ts';
import { isMember } from './to-members.ts';

const pauseMs = 300;
const linesAtOnce = 2000;

/**
 * A device is sent what is newer than all it has seen. What its person may read only since then, or no longer, is looked
 * for here: after each link-up, and once agents, people or the members of a chat have changed.
 */
export class CatchUp {
  readonly #steady = new Map<string, SyncPeer>();
  readonly #due = new Set<SyncPeer>();
  readonly #reads: ReadChats;
  /** As members' PCs were told last, by agent. */
  readonly #instructions = new Map<string, string>();
  #hasNewPeople = false;
  #timer: unknown;

  constructor(
    private readonly services: Pick<
      Services,
      'clock' | 'log' | 'db' | 'kv' | 'bus' | 'numbers' | 'pcs' | 'sync' | 'agents' | 'chats' | 'accounts' | 'people'
    >,
    private readonly gates: CompanyGates,
    private readonly timers: Timers = unrefTimers,
  ) {
    this.#reads = new ReadChats(services);
  }

  /** Follows links and events. Gives what ends that. */
  attach(): () => void {
    const { bus, sync, numbers } = this.services;
    const all = () => this.#later([...this.#steady.values()]);
    const noteCompany = () => {
      rememberSeat(this.services);
      noteEmployerFacts(this.services);
    };
    noteCompany();
    const stops = [
      bus.onMany('numbers.changed', noteCompany),
      bus.on('numbers.changed', ({ list, n }) => {
        if (list !== 'devices') return;
        if (numbers.device(n)?.removedAt !== undefined) forgetDevice(this.services, n);
        // No agent is at home on a PC while it is for communication only.
        else all();
      }),
      sync.links.join({
        steady: (peer, { isFresh }) => {
          this.#steady.set(peer.id, peer);
          return this.look(peer, isFresh);
        },
        told: (deviceId) => endWhatNobodyHas(this.services, deviceId),
        offline: (deviceId) => {
          this.#steady.delete(deviceId);
          // What a member's PC had for it goes through another one now.
          this.#later([...this.#steady.values()].filter((peer) => this.gates.seats(peer)?.[0].personId));
        },
      }),
      bus.on('agent.upserted', all),
      bus.on('agentCore.changed', ({ agentId }) => this.#tellInstructions(agentId)),
      bus.on('person.upserted', (person) => {
        // The person's entry in the lists has changed on all of the company's PCs alike, so no version tells members of it.
        this.#hasNewPeople ||= cameFromElsewhere(person);
        all();
      }),
      bus.on('conversation.upserted', ({ id }) => this.#later(this.#concerned(id))),
      bus.on('task.upserted', ({ id }) => this.gates.company.isNew(id) && all()),
    ];
    return () => {
      this.timers.clear(this.#timer);
      for (const stop of stops) stop();
    };
  }

  /** `isFresh`: the device has just been sent all that its person reads. */
  async look(peer: SyncPeer, isFresh = false): Promise<void> {
    const { services, gates } = this;
    const seats = gates.seats(peer);
    if (!seats) return;
    const [here, there] = seats;
    if (here.personId === there.personId) return bringAgentHome(services, seats, peer);
    if (here.personId) return handUnconfirmed(services, gates.company, peer);
    if (isMember(there)) {
      const { given } = gates;
      return reviewMember(services, { peer, ...there, given, reads: this.#reads, isFresh });
    }
  }

  /** No member's PC gets their file: they come with the record of an agent that works there, and so it has to go out again. */
  #tellInstructions(agentId: string): void {
    const { pcs, agents, sync, clock } = this.services;
    const pc = pcs.store.get(pcs.agentElsewhere(agentId) ?? '');
    const unit = pc && linkRole(pc) === 'employee' ? sync.records.units.get('agents', agentId) : undefined;
    const text = agents.instructions(agentId).others;
    if (!unit || this.#instructions.get(agentId) === text) return;
    this.#instructions.set(agentId, text);
    sync.records.stamp({ ...unit, at: Math.max(clock.now(), unit.at + 1) });
  }

  /** Whoever reads another part of the chat than before. */
  #concerned(chatId: string): SyncPeer[] {
    const { db } = this.services;
    // What was said in it goes through one of the company's PCs.
    const isNew = this.gates.company.isNew(chatId);
    return [...this.#steady.values()].filter((peer) => {
      const [here, there] = this.gates.seats(peer) ?? [];
      if (here?.personId) return !there?.personId && isNew;
      if (!there?.personId) return false;
      const from = colleagueReadsFrom(db, there.personId, chatId);
      return this.#reads.from(peer, chatId) !== from || (from !== undefined && this.#hasNewAgent(peer, chatId));
    });
  }

  /** Whoever reads the chat knows the agents in it. */
  #hasNewAgent(peer: SyncPeer, chatId: string): boolean {
    const agentIds = agentIdsOf(this.services.chats.members(chatId));
    return agentIds.some((id) => !this.gates.given.get(peer, { k: 'agents', id }));
  }

  #isMembers(peer: SyncPeer): boolean {
    const [here, there] = this.gates.seats(peer) ?? [];
    return !here?.personId && there?.personId !== undefined && there.isPc;
  }

  #later(peers: readonly SyncPeer[]): void {
    for (const peer of peers) this.#due.add(peer);
    if (this.#due.size === 0) return;
    this.#timer ??= this.timers.set(() => {
      this.#timer = undefined;
      const due = [...this.#due];
      this.#due.clear();
      const hasNewPeople = this.#hasNewPeople;
      this.#hasNewPeople = false;
      const { links } = this.services.sync;
      for (const peer of due) {
        if (hasNewPeople && this.#isMembers(peer)) void links.agreeAnew(peer.id);
        if (links.steady(peer.id))
          void guardedAsync(this.services.log, 'a device was not given what it may read', () => this.look(peer));
      }
    }, pauseMs);
  }
}

/**
 * On a member's PC: what the company took from here has come back under a stamp of its own. Whatever still bears this
 * member's may have been kept from one PC of the company and never have reached the other, so it is offered again.
 */
async function handUnconfirmed(
  services: Pick<Services, 'db' | 'sync'>,
  company: CompanyRecords,
  to: SyncPeer,
): Promise<void> {
  const { db, sync } = services;
  const own = `${sync.records.self()?.user}.*`;
  const keys = db
    .all<{ k: string; id: string }>(
      `SELECT kind AS k, key AS id FROM sync_units
       WHERE kind IN ('conversations', 'tasks') AND src GLOB ? AND gone = 0 ORDER BY kind`,
      [own],
    )
    .concat(
      [...company.chats(), ...unopenedRooms(services, company)].flatMap((id) => unconfirmedLines(services, id, own)),
    );
  if (keys.length > 0) await sync.links.send(to.id, keys);
}

function unconfirmedLines({ db }: Pick<Services, 'db'>, chatId: string, own: string): { k: string; id: string }[] {
  return db.all(
    `SELECT 'messages' AS k, m.id FROM messages m JOIN sync_units u ON u.kind = 'messages' AND u.key = m.id
     WHERE m.conversation_id = ? AND u.src GLOB ? ORDER BY m.seq`,
    [chatId, own],
  );
}

/** Gives a member's device what became readable to them, and takes back what is so no longer. */
async function reviewMember(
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

type Key = Pick<SyncUnitWire, 'k' | 'id'>;

interface Review {
  peer: SyncPeer;
  personId: string;
  isPc: boolean;
  given: GivenRecords;
  reads: ReadChats;
  isFresh: boolean;
}

/** The company opens the room of a task once something is said there. */
function unopenedRooms({ db }: Pick<Services, 'db'>, company: CompanyRecords): string[] {
  return db
    .all<{ id: string }>('SELECT id FROM tasks JOIN conversations USING (id)')
    .flatMap(({ id }) => (company.has({ k: 'tasks', id }) && !company.has({ k: 'conversations', id }) ? id : []));
}
