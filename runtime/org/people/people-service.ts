import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId, isHumanId, isPersonId, newId, systemId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { type AuditEntry, hasJoined, type Person, type PersonRole } from '../../../common/records/person.ts';
import { personFields } from '../../../common/records/person-columns.ts';
import type { CallerScope, ColleagueScope } from '../../../common/rpc.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';
import type { Services } from '../../services.ts';
import { ColleagueTokens } from '../../storage/devices/colleague-tokens.ts';
import type { AccessProof } from '../../storage/devices/token-rows.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';
import { chatsLeftByPerson, chatsOfPerson, isActivePerson, PeopleStore } from '../../storage/people-store.ts';
import { others, PartTimes } from '../../sync/parts/part-times.ts';
import { directChatIdOf } from '../chats/direct/open-direct-chat.ts';
import { checkName } from '../fields/field-checks.ts';
import { canHaveReports } from '../reporting-lines.ts';
import { seeToOwn, seeToShared } from '../taken-away/what-follows.ts';
import { seeToReached } from '../taken-back/what-goes-back.ts';
import { belongsInRoom } from '../task-rooms/room-members.ts';
import { employerPeople } from './colleagues.ts';
import { endPartnersWord } from './end-partners-word.ts';
import { applyPersonEdit, newPerson, type PersonInput } from './person-edit.ts';
import { freePersonName, requireFreeName, tellOfNewName } from './person-names.ts';
import { eachFor } from './return-work.ts';
import { titleAtFirm } from './title-at-firm.ts';

interface Adopted extends Pick<Person, 'name'> {
  ref: string;
  role?: PersonRole;
  title?: string;
  addedAt?: number;
}

/** The humans of the company: the owner, and the colleagues who reach it from devices of their own. */
export class PeopleService {
  readonly repo: PeopleStore;
  readonly tokens: ColleagueTokens;

  constructor(private readonly services: Services) {
    this.repo = new PeopleStore(services.db);
    this.tokens = new ColleagueTokens(services.db, services.clock);
  }

  /** The owner's row holds no name: the one shown is the profile's. */
  ensureOwner(): Person {
    if (!this.repo.get(humanId)) {
      const { db, clock } = this.services;
      const now = clock.now();
      const owner: Person = {
        ...newPerson(humanId, '', now, 'ceo'),
        title: 'CEO',
        avatar: { kind: 'initials', value: '' },
        status: 'active',
        owner: true,
        joinedAt: now,
      };
      db.tx(() => {
        this.repo.save(owner);
        ensureUserNumber(db, humanId, 'human', now);
      });
    }
    return this.require(humanId);
  }

  list(): Person[] {
    this.ensureOwner();
    const stored = this.repo.list().map((person) => this.#shown(person));
    const known = new Set(stored.map(({ id }) => id));
    return [...stored, ...employerPeople(this.services).filter(({ id }) => !known.has(id))];
  }

  /** On a member's PC: those who are in the company with them. */
  colleagues(): Person[] {
    return employerPeople(this.services).filter(({ status }) => status !== 'revoked');
  }

  get(id: string): Person | undefined {
    const person = this.repo.get(id);
    return person && this.#shown(person);
  }

  require(id: string): Person {
    return this.#shown(this.#stored(id));
  }

  ownerName(): string {
    return this.services.settings.get().profile.name.trim() || 'CEO';
  }

  /** Nothing for an id that is no known human's. */
  nameOf(id: string): string | undefined {
    if (id === humanId) return this.ownerName();
    if (!isHumanId(id)) return undefined;
    return (this.repo.get(id) ?? employerPeople(this.services).find((colleague) => colleague.id === id))?.name;
  }

  audit(id: string, limit?: number, skip?: number): OnThisPc<AuditEntry[]> {
    return this.repo.auditOf(this.#stored(id).id, limit, skip);
  }

  /** Changes the person with the input's id; without one, invites a new person. */
  save(input: PersonInput, actor = humanId): Person {
    const { db, clock } = this.services;
    const now = clock.now();
    const isNew = input.id === undefined;
    const before = input.id === undefined ? newPerson(newId('per', now), '', now) : this.#stored(input.id);
    const person = applyPersonEdit(this.services, before, input);
    if (isNew) person.name = freePersonName(this.services, person);
    else if (person.name !== before.name) requireFreeName(this.services, person);
    const fields = Object.entries(input).flatMap(([key, value]) => (key === 'id' || value === undefined ? [] : key));
    db.tx(() => {
      this.repo.save(person);
      if (isNew) ensureUserNumber(db, person.id, 'human', now);
      this.record(person.id, actor, isNew ? 'created' : 'updated', { fields });
    });
    if (!isNew) seeToReached(this.services, 'right', { personId: person.id, before });
    if (!isNew && actor !== humanId) tellOfNewName(this.services, before, person, actor);
    return this.emit(person.id);
  }

  /** Takes in somebody who was accepted on another PC, and says whether that was news. */
  adopt({ ref, name, role = 'member', title = '', addedAt }: Adopted): boolean {
    if (!isPersonId(ref) || this.repo.get(ref) || !name.trim()) return false;
    const now = this.services.clock.now();
    const joinedAt = addedAt ?? now;
    const person = newPerson(ref, freePersonName(this.services, { id: ref, name: checkName(name) }), joinedAt, role);
    this.services.db.tx(() => {
      this.repo.save({
        ...person,
        title: firstChars(title, personFields.title.upTo),
        status: 'active',
        joinedAt,
        updatedAt: now,
      });
      // What the PC that let them in has recorded of them stands, whenever it comes.
      new PartTimes(this.services, 'people').note(ref, { [others]: 0 });
      this.record(ref, systemId, 'joined', { from: "the users list – accepted on a member's device" });
    });
    this.emit(ref);
    return true;
  }

  /** `plans`: whether their PCs get the sign-ins of the company's AI plans. What is left out stays. */
  joinedWith(id: string, device: { id: string; name: string }, plans?: boolean): Person {
    const person = this.repo.get(id);
    if (!person || person.owner || person.status === 'revoked') {
      throw new OstrelError('forbidden', 'This person no longer has access.');
    }
    const now = this.services.clock.now();
    const { revokedAt, ...present } = person;
    const scopes = { ...person.scopes, plans: plans ?? person.scopes.plans };
    this.repo.save({ ...present, scopes, status: 'active', joinedAt: person.joinedAt ?? now, updatedAt: now });
    this.record(id, humanId, 'joined', { deviceId: device.id, device: device.name });
    const joined = this.emit(id);
    if (revokedAt !== undefined) rejoinChats(this.services, person, revokedAt);
    return joined;
  }

  /** Somebody who had left or was removed is invited again, as who they were. Says whether they were away. */
  takeBack(id: string): boolean {
    const person = this.repo.get(id);
    if (person?.status !== 'revoked') return false;
    const now = this.services.clock.now();
    // Later than the removal, or it would stand on the other PCs. Since when they are away is known until they have joined.
    const joinedAt = Math.max(now, (person.revokedAt ?? 0) + 1);
    this.repo.save({ ...person, status: 'invited', joinedAt, updatedAt: now });
    this.record(id, humanId, 'invited');
    this.emit(id);
    return true;
  }

  /**
   * Ends the access first, and announces that at once; only then is the work handed back. Who leaves is the actor
   * themselves.
   */
  revoke(id: string, actor = humanId): Person {
    const person = this.#removable(id);
    const { clock, db, kv, log, pcs } = this.services;
    const now = clock.now();
    // A browser without a key knows this PC alone, and has nothing left to come in with, even if its person comes back.
    const ended = this.tokens.devices(id).filter((device) => !pcs.store.get(device.id)?.publicKey);
    db.tx(() => {
      for (const device of ended) this.#endDevice(id, device.id);
      this.tokens.revokeAll(id);
      const revokedAt = Math.max(now, (person.joinedAt ?? 0) + 1);
      this.repo.save({ ...person, status: 'revoked', revokedAt, updatedAt: now });
      kv.set(leaving, id, { actor } satisfies Leaving, now);
    });
    this.emit(id);
    this.finishLeaving();
    guarded(log, 'a removal is not on the disk yet', () => db.toDisk(), { personId: id });
    return this.require(id);
  }

  /** Hands back the work of all who have no access any more. A start does it for whoever was being removed as the app ended. */
  finishLeaving(): void {
    const { clock, db, kv, log } = this.services;
    for (const { key: id, value } of kv.list<Leaving>(leaving)) {
      const person = this.repo.get(id);
      const handBack = () => {
        kv.delete(leaving, id);
        if (person?.status !== 'revoked') return;
        const actor = value?.actor ?? humanId;
        this.record(id, actor, actor === id ? 'left' : 'revoked', this.#offboard(person, clock.now()));
        this.emit(id);
      };
      guarded(log, 'the work of somebody removed not handed back', () => db.tx(handBack), { personId: id });
    }
  }

  /** Deletes a person who never joined. */
  remove(id: string): void {
    const person = this.#removable(id);
    if (hasJoined(person)) {
      throw new OstrelError('conflict', `${person.name} has joined already: remove their access instead.`);
    }
    const { clock, db, log } = this.services;
    const counts = db.tx(() => {
      this.tokens.revokeAll(id);
      const handedBack = this.#offboard(person, clock.now());
      this.forget(id);
      return handedBack;
    });
    log.info('person removed', { personId: id, ...counts });
  }

  /** Deletes a person who was accepted with a device that then stayed away. */
  neverCame(id: string): void {
    const { joinedAt: _, ...person } = this.#removable(id);
    this.repo.save({ ...person, status: 'invited' });
    this.remove(id);
  }

  forget(id: string): void {
    const { db, bus } = this.services;
    db.tx(() => {
      this.tokens.removeAll(id);
      this.repo.remove(id);
      db.afterCommit(() => bus.emit('person.removed', { id }));
    });
  }

  removeDevice(id: string, deviceId: string, actor = humanId): Person {
    this.#endDevice(this.#stored(id).id, deviceId);
    this.record(id, actor, 'device_removed', { deviceId });
    return this.emit(id);
  }

  #endDevice(id: string, deviceId: string): void {
    if (this.tokens.revokeDevice(id, deviceId) === 0) throwNotFound('Device', { deviceId });
    this.services.pwa.push.subscriptions.remove(deviceId);
    this.services.pcs.emit(deviceId);
  }

  authenticate(shown: AccessProof): ColleagueScope | undefined {
    const proven = this.tokens.authenticate(shown);
    const person = proven && this.repo.get(proven.personId);
    if (!person || person.owner || person.status === 'revoked') return undefined;
    return { kind: 'person', ...proven, role: person.role };
  }

  revoked(shown: AccessProof): boolean {
    return this.tokens.isRevoked(shown);
  }

  /** Whether the access with which a person connected still stands. */
  isLive(scope: CallerScope): boolean {
    if (scope.kind !== 'person') return false;
    const linkStands = scope.tokenId ? this.tokens.live(scope.tokenId) : this.tokens.deviceLive(scope.deviceId);
    return linkStands && isActivePerson(this.services.db, scope.personId);
  }

  caller(scope: CallerScope): Person {
    if (scope.kind === 'person' && this.isLive(scope)) return this.require(scope.personId);
    throw new OstrelError('forbidden', 'This access was removed.', { details: { reason: 'removed' } });
  }

  /** An audit line that cannot be written never fails the step it tells of. */
  record(personId: string, actor: string, action: string, details?: JsonObject): void {
    const { log, clock } = this.services;
    const write = () => this.repo.audit(personId, clock.now(), actor, action, details);
    guarded(log, 'person audit not written', write, { personId, action });
  }

  emit(id: string): Person {
    const { db, bus } = this.services;
    const person = this.require(id);
    db.afterCommit(() => bus.emit('person.upserted', person));
    return person;
  }

  #offboard(person: Person, at: number): Offboarded {
    const reports = this.repo.reports(person.id);
    const counts = offboardPerson(this.services, person, at);
    for (const { id } of reports) this.emit(id);
    return counts;
  }

  #stored(id: string): Person {
    return this.repo.get(id) ?? throwNotFound('Person', { personId: id });
  }

  #removable(id: string): Person {
    const person = this.#stored(id);
    if (person.owner) throw new OstrelError('bad_request', 'The owner cannot be removed.');
    return person;
  }

  #shown(person: Person): Person {
    return person.owner
      ? { ...person, name: this.ownerName(), title: titleAtFirm(this.services) ?? person.title }
      : { ...person, devices: this.tokens.devices(person.id) };
  }
}

/** Somebody who was away is in the chats again that they left with the company, and a one-to-one chat is one again. */
function rejoinChats(services: Services, { id, name }: Pick<Person, 'id' | 'name'>, since: number): void {
  const { db, chats, log, tasks } = services;
  for (const chatId of chatsLeftByPerson(db, id, since))
    guarded(log, 'a chat was not joined again', () => {
      // Whoever comes into a task's room reads all of it, and their work went to others meanwhile.
      if (tasks.repo.get(chatId) && !belongsInRoom(services, chatId, id, since)) return;
      chats.setMembers(chatId, { add: [id] }, humanId);
      const chat = chats.require(chatId);
      const { wasDirect, ...rest } = chat.settings;
      const [a, b, third] = chats.members(chatId).map(({ memberId }) => memberId);
      if (!wasDirect || !a || !b || third || directChatIdOf(services, a, b)) return;
      chats.conversationStore.update({
        ...chat,
        title: chat.titleNamed || chat.title !== name ? chat.title : '',
        settings: { ...rest, direct: true, directPair: orderedPair(a, b) },
      });
      chats.emitConversation(chatId);
    });
}

/** Who was removed, and by whom, until their work is handed back. */
const leaving = 'people.leaving';

interface Leaving {
  actor: string;
}

/** How many of each were handed back. */
type Offboarded = Record<'chats' | 'tasks' | 'reports', number>;

/** Takes a person out of the company's work. Whatever fails is logged, and the rest is still done. */
function offboardPerson(services: Services, person: Person, at: number): Offboarded {
  const { db, chats, agents, people } = services;
  const personId = person.id;
  const forEach = eachFor(services, personId);

  const left = forEach('leaving a chat', [...chatsOfPerson(db, personId)], (chatId) =>
    chats.setMembers(chatId, { remove: [personId] }, humanId),
  );
  forEach('taking the word of who led', [personId], (id) => endPartnersWord(services, id));
  seeToOwn(services, 'colleague', { personId });
  const { tasks = 0 } = seeToShared(services, 'colleague', { personId });

  const above = person.managerId;
  const managerId = above && above !== personId && canHaveReports(services, above) ? above : undefined;
  const reports = agents.list().filter((agent) => agent.managerId === personId);
  const movedAgents = forEach('moving an agent up', reports, ({ id }) => agents.update(id, { managerId }));
  const movedPeople = forEach('moving a person up', people.repo.reports(personId), (report) =>
    people.repo.save({ ...report, managerId, updatedAt: at }),
  );
  return { chats: left, tasks, reports: movedAgents + movedPeople };
}
