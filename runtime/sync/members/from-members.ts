import { asText, type JsonObject } from '../../../common/json.ts';
import type { Person } from '../../../common/records/person.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { titleFromFirstLine } from '../../org/chats/lines/title-from-line.ts';
import type { Services } from '../../services.ts';
import { mayBring } from '../../visibility/bring-limit.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { inTurnFor } from '../../visibility/turn-now.ts';
import { datedAt, others } from '../parts/part-times.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';

import { withRoomOfCompany } from './company-room.ts';
import type { GivenRecords } from './given-records.ts';
import type { PilesNeeds } from './piles.ts';
import { type BroughtRecord, ComesAgain, comesInNow, isUnwanted, waits } from './piles.ts';
import { FileUnproven, filesOfResult, takeOnceProven } from './proven-files.ts';
import { stampAnew } from './stamp-anew.ts';
import type { TakeChangeNeeds } from './take-change.ts';
import { awaitHolder, changeTask, unlessRefused } from './take-change.ts';
import { takenChat } from './taken-chats.ts';
import { takenLine } from './taken-lines.ts';
import { changedLater, insistOnRest, takenTask } from './taken-tasks.ts';

type Needs = TakeChangeNeeds & Pick<Services, 'log' | 'sync'>;

interface Offer {
  unit: SyncUnitWire & { s: JsonObject };
  from: SyncPeer;
  colleague: Person;
}

/**
 * What a member's device wrote, as far as that member could do it on the page. It becomes a version of this PC's own:
 * no stamp of their devices gets in, so none can be made up.
 */
export function fromMember(
  services: PilesNeeds &
    Pick<Services, 'paths' | 'settings' | 'files' | 'wakes' | 'notifications' | 'devices' | 'people' | 'calls'>,
  given: GivenRecords,
  wire: SyncUnitWire,
  from: SyncPeer,
  personId: string,
): Admitted | undefined {
  const mapped = withRoomOfCompany(wire);
  const colleague = services.people.repo.get(personId);
  if (!mapped?.s || !colleague || colleague.status === 'revoked') return undefined;
  // What they only pass on is here already.
  if (parseStamp(mapped.v)?.user !== from.user) return undefined;
  const unit = { ...mapped, s: mapped.s };
  const offer = { unit, from, colleague };
  const onceProven = <Result>(take: () => Result): Result => {
    try {
      return take();
    } catch (error) {
      if (error instanceof FileUnproven) takeOnceProven(services, error, { wire, from, personId });
      throw error;
    }
  };
  if (unit.k === 'tasks' && services.tasks.repo.get(unit.id)) {
    onceProven(() => takeChange(services, given, offer));
    return undefined;
  }
  // They changed it before they heard that it is removed, and their PC would keep it for good.
  if (unit.k === 'tasks' && services.sync.records.units.get(unit.k, unit.id)?.gone) {
    stampAnew(services, unit, unit.at);
    return undefined;
  }
  if (!isTaken(unit.k) || isUnwanted(services, personId, unit.k, unit.id)) return undefined;
  const { k } = unit;
  // Their PC brings it once more when its chat is here.
  if (k === 'messages' && waits(services, personId, 'conversations', asText(unit.s.conversation_id))) return undefined;
  const state = unlessRefused(() => onceProven(() => takers[k](services, offer)));
  if (!state) return undefined;
  const isNew = services.sync.records.kind(k)?.has(asText(state.id) || unit.id) === false;
  if (isNew && !comesInNow(services, personId, { kind: k, unit: wire, from })) {
    // Whoever wrote a line is shown who has it, so it counts as not stored.
    if (k === 'messages') throw new ComesAgain('its owner has yet to look at it');
    return undefined;
  }
  return asOwnVersion(services, offer, state);
}

/** All that a member's PC brings as records. Whatever joins here has its bound in `bring-limit.ts`. */
const takers: Record<
  BroughtRecord,
  (
    services: Pick<
      Services,
      | 'clock'
      | 'db'
      | 'kv'
      | 'numbers'
      | 'pcs'
      | 'sync'
      | 'files'
      | 'agents'
      | 'chats'
      | 'tasks'
      | 'devices'
      | 'people'
      | 'settings'
      | 'calls'
    >,
    offer: Offer,
  ) => JsonObject | undefined
> = {
  messages: (services, { unit: { id, s }, from, colleague }) =>
    takenLine(services, id, s, { personId: colleague.id, deviceId: from.id }),
  conversations: (services, { unit, from, colleague }) =>
    isNewOfTheirs(services, unit, from) ? takenChat(services, unit.id, unit.s, colleague, from.id) : undefined,
  tasks: (services, { unit, from, colleague }) =>
    isNewOfTheirs(services, unit, from) ? takenTask(services, unit.id, unit.s, colleague, from.id) : undefined,
};

function isTaken(kind: string): kind is BroughtRecord {
  return kind in takers;
}

/**
 * Ids can be guessed. Who named a record of others that this PC lacks yet would be in it once it comes, and who opened the
 * room of a task could read that task.
 */
function isNewOfTheirs(
  { numbers, sync }: Pick<Services, 'numbers' | 'sync'>,
  { id }: SyncUnitWire,
  from: SyncPeer,
): boolean {
  const maker = numbers.device(parseStamp(id)?.device ?? 0);
  const { units } = sync.records;
  return maker?.user === from.user && !units.get('conversations', id) && !units.get('tasks', id);
}

function asOwnVersion(services: Needs, { unit, colleague }: Offer, state: JsonObject): Admitted | undefined {
  const { records } = services.sync;
  const { k } = unit;
  const id = asText(state.id) || unit.id;
  const kind = records.kind(k);
  if (!kind || kind.isOutside) return undefined;
  const wire = { ...unit, id, s: { ...kind.read(id), ...state } };
  if (k === 'messages') return { wire, personId: colleague.id, follow: () => nameChat(services, id) };
  if (k !== 'tasks') return { wire, personId: colleague.id };
  const follow = () => stepFor(services, colleague, () => changeTask(services, id, unit.s, colleague, 'open'));
  return { wire, personId: colleague.id, follow };
}

function nameChat(services: Pick<Services, 'kv' | 'chats'>, lineId: string): void {
  const { chats } = services;
  const line = chats.message(lineId);
  if (line && titleFromFirstLine(services, line)) chats.emitConversation(line.conversationId);
}

/** A later change of theirs is made here as a step of theirs. Whatever came of it goes back to them. */
function takeChange(services: Needs, given: GivenRecords, { unit, from, colleague }: Offer): void {
  const { db, sync } = services;
  const had = given.get(from, unit);
  const known = sync.records.units.get(unit.k, unit.id);
  if (!had && !colleagueCanSeeTask(db, colleague.id, unit)) return;
  const later = changedLater(services, unit);
  if (!later && known && known.at >= unit.at) return;
  const { state, times } = later ?? { state: unit.s, times: { [others]: unit.at } };
  awaitHolder(services, unit.id, state, colleague);
  const missing = filesOfResult(state).find(({ id }) => !colleagueMaySeeFile(db, colleague.id, id));
  if (missing) throw new FileUnproven(missing.id);
  if (Object.keys(state).length > 0) {
    if (isOther(services, unit.id, state) && !mayBring(services, colleague.id, 'changes'))
      throw new ComesAgain('more than one person changes in a day');
    // Another PC of the company may have told them of a later status, which `had` does not know.
    const told = later ? undefined : had?.status;
    const change = () => datedAt(db, times, () => changeTask(services, unit.id, state, colleague, told));
    db.afterCommit(() => {
      stepFor(services, colleague, change);
      insistOnRest(services, unit, state, colleague);
    });
    sync.records.hasMoreToDo = true;
  }
  stampAnew(services, unit, unit.at);
}

/** Their PC may tell what is so already, again and again. */
function isOther({ db }: Pick<Services, 'db'>, id: string, state: JsonObject): boolean {
  const here = db.get('SELECT * FROM tasks WHERE id = ?', [id]) ?? {};
  return Object.entries(state).some(([column, value]) => (here[column] ?? null) !== (value ?? null));
}

/** What follows from it is for that person too. */
function stepFor({ log }: Pick<Services, 'log'>, colleague: Person, step: () => void): void {
  inTurnFor(() => [colleague.id], step).catch((error) =>
    log.info("a member's change was refused", { personId: colleague.id, error: String(error) }),
  );
}
