import { agentIdsOf } from '../../../common/chats/members.ts';
import { linkRole } from '../../../common/devices/link-role.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { endWhatNobodyHas } from './awaited-records.ts';
import { bringAgentHome } from './bring-agent-home.ts';
import type { CompanyGates } from './company-gates.ts';
import { noteEmployerFacts } from './employer-facts.ts';
import { forgetDevice } from './given-records.ts';
import { handUnconfirmed } from './hand-unconfirmed.ts';
import { ReadChats } from './read-chats.ts';
import { reviewMember } from './review-member.ts';
import { rememberSeat } from './seat.ts';
import { isMember } from './to-members.ts';

const pauseMs = 300;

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
    const text = agents.instructions(agentId, 'others');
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
