import { readDecline } from '../../../common/blocks/answers/decline.ts';
import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { memberKindOf } from '../../../common/chats/members.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { changeable } from '../../../common/methods/task-fields.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Task, TaskStatus } from '../../../common/records/task.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { saveBlockFiles } from '../../org/chats/files/block-files.ts';
import { titleFromFirstLine } from '../../org/chats/lines/title-from-line.ts';
import type { Services } from '../../services.ts';
import { whileTaking } from '../../storage/arrived.ts';
import { finishAsColleague, updateAsColleague } from '../../tasks/work/colleague-tasks.ts';
import { tellDoneBefore } from '../../tasks/work/giving/owner-change.ts';
import { mayBring } from '../../visibility/bring-limit.ts';
import { classifyMembers, requireStartChats } from '../../visibility/colleague-chat-rights.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { inTurnFor } from '../../visibility/turn-now.ts';
import { NotHereYet } from '../kinds/sync-kind.ts';
import { datedAt, others } from '../parts/part-times.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { hasHeardCompany } from './company-first.ts';
import { withRoomOfCompany } from './company-room.ts';
import type { GivenRecords } from './given-records.ts';
import { madeAt } from './linked-times.ts';
import { type BroughtRecord, ComesAgain, comesInNow, isUnwanted, type PilesNeeds, waits } from './piles.ts';
import { FileUnproven, filesOfResult, takeOnceProven } from './proven-files.ts';
import { stampAnew } from './stamp-anew.ts';
import { takenLine } from './taken-lines.ts';
import { changedLater, insistOnRest, readPatch, takenTask } from './taken-tasks.ts';

const maxTitle = 120;

type Needs = TakeChangeNeeds & Pick<Services, 'log' | 'sync'>;

type TakeChangeNeeds = Pick<
  Services,
  | 'clock'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'numbers'
  | 'agents'
  | 'wakes'
  | 'notifications'
  | 'chats'
  | 'tasks'
  | 'devices'
  | 'people'
>;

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

/** Where the page refuses, the record is left alone. */
function unlessRefused<Result>(step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    if (error instanceof OstrelError) return undefined;
    throw error;
  }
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

/**
 * A chat that a member started on their PC, with somebody of the company. Fails where the page would refuse it: the
 * member's own agents are nobody here, so a private chat of theirs is refused too.
 */
function takenChat(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'numbers' | 'agents' | 'devices'>,
  id: string,
  state: JsonObject,
  colleague: Person,
  deviceId: string,
): JsonObject | undefined {
  const now = services.clock.now();
  const given = asObjects(state.members).filter(({ left_at }) => left_at === null);
  const ids = given.map(({ member_id }) => asText(member_id));
  requireStartChats(colleague);
  const { agentIds, people, owner } = classifyMembers(services, colleague, ids);
  const others = [...agentIds, ...people, ...(owner ? [humanId] : [])];
  if (!ids.includes(humanId) || others.length === 0) return undefined;

  const lead = given.find(({ member_id, role }) => role === 'lead' && agentIds.includes(asText(member_id)))?.member_id;
  const roleOf = (memberId: string) => (memberId === colleague.id ? 'owner' : memberId === lead ? 'lead' : 'member');
  const { direct, room } = jsonObject<ChatSettings>(state.settings) ?? {};
  const [other = ''] = others;
  const isPair = direct === true && others.length === 1;
  const settings: ChatSettings = {
    ...(room === true && { room }),
    ...(isPair && { direct: true, directPair: orderedPair(colleague.id, other) }),
    ...(!owner && people.length > 0 && { peopleChat: true }),
  };
  const createdAt = madeAt(services, deviceId, asNumber(state.created_at));
  return {
    id,
    title: firstChars(asText(state.title), maxTitle),
    title_named: state.title_named === 1 ? 1 : 0,
    created_by: colleague.id,
    settings: toJson(settings),
    created_at: createdAt,
    updated_at: now,
    members: [colleague.id, ...others].map((memberId) => ({
      member_id: memberId,
      kind: memberKindOf(memberId),
      role: roleOf(memberId),
      joined_at: createdAt,
      left_at: null,
    })),
  };
}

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

/**
 * What the member changed on their PC is done here as they would do it on the page, and refused where the page would
 * refuse it. `given` is the status that their device last got, where it doesn't say when it changed what: another one is their
 * doing.
 */
function changeTask(services: TakeChangeNeeds, id: string, state: JsonObject, colleague: Person, given: unknown): void {
  const task = services.tasks.require(id);
  const changed = Object.entries(changeable).filter(
    ([column, field]) => state[column] !== undefined && (state[column] ?? undefined) !== task[field],
  );
  // Who has done the task is heard, though they may call it nothing else any more.
  if (changed.length > 0)
    unlessRefused(() => updateAsColleague(services, colleague, id, readPatch(state, Object.fromEntries(changed))));
  moveTask(services, task, state, colleague, given);
}

function moveTask(services: TakeChangeNeeds, task: Task, state: JsonObject, colleague: Person, given: unknown): void {
  const { id, status: now, widget, assigneeId } = task;
  const { status } = state;
  if (status === undefined || status === now || status === (given ?? now)) return;
  if (status === 'open') {
    updateAsColleague(services, colleague, id, { status });
    return;
  }
  if (status !== 'done' && status !== 'dropped') return;
  const { summary, answer } = asObject(jsonObject(state.result));
  const said = asText(summary).trim() || (status === 'done' ? 'Done' : 'Dropped');
  if (isClosedStatus(now)) return;
  const decline = status === 'dropped' ? readDecline(answer) : undefined;
  if (decline && assigneeId === colleague.id) {
    services.tasks.answer({ taskId: id, answer: decline, by: colleague.id, decline: true });
    return;
  }
  if (status === 'done' && assigneeId !== colleague.id && hadIt(task, colleague.id)) {
    tellDoneBefore(services, task, colleague.id, said === 'Done' ? undefined : said);
    return;
  }
  handBackFiles(services, widget, filesOfResult(state));
  finishAsColleague(services, colleague, id, { status, answer, summary: said });
}

/** Their PC may have heard late that somebody else has it, or after they had done it. */
function hadIt({ ledger: { had = [], changes = [] } }: Task, personId: string): boolean {
  // A PC of a version before 0.3.52 notes only the last changes of a day.
  const wasTheirs = changes.some(({ kind, before }) => kind === 'give' && before.assigneeId === personId);
  return wasTheirs || had.includes(personId);
}

/** A mini-app's answer takes the files along that were handed back to it, which happened on the member's PC. */
function handBackFiles(
  services: Pick<Services, 'clock' | 'kv'>,
  widget: JsonObject | undefined,
  files: { id: string }[],
): void {
  const app = appAnchor(widget);
  const ids = files.map(({ id }) => id);
  if (app && ids.length > 0) saveBlockFiles(services, app.messageId, app.index, { ids, bytes: 0 });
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

/**
 * They have ended a task that they never had, as far as this PC knows. Another PC of the company may have given it to them, and
 * has yet to tell.
 */
function awaitHolder(
  services: Pick<Services, 'db' | 'numbers' | 'sync' | 'tasks'>,
  id: string,
  { status }: JsonObject,
  colleague: Person,
): void {
  const task = services.tasks.require(id);
  if (!isClosedStatus(status as TaskStatus) || isClosedStatus(task.status)) return;
  if (task.assigneeId === colleague.id || hadIt(task, colleague.id) || hasHeardCompany(services)) return;
  throw new NotHereYet('who has had it is not known here yet', 'tasks', id);
}

/** Their PC may tell what is so already, again and again. */
function isOther({ db }: Pick<Services, 'db'>, id: string, state: JsonObject): boolean {
  const here = db.get('SELECT * FROM tasks WHERE id = ?', [id]) ?? {};
  return Object.entries(state).some(([column, value]) => (here[column] ?? null) !== (value ?? null));
}

/** It is done here, and nowhere else. What follows from it is for that person too. */
function stepFor({ log }: Pick<Services, 'log'>, colleague: Person, step: () => void): void {
  inTurnFor(
    () => [colleague.id],
    () => whileTaking(undefined, step),
  ).catch((error) => log.info("a member's change was refused", { personId: colleague.id, error: String(error) }));
}
