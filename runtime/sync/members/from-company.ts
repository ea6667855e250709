import { canonicalJson } from '../../../common/canonical-json.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { SharedColumn } from '../../../common/records/shared-column.ts';
import { sharedColumns } from '../../../common/records/shared-columns.ts';
import { compareUnits, type SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { taskFromRow } from '../../../common/records/task.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { type AnnounceRecordNeeds, announceRecord } from '../kinds/tables/announce-record.ts';
import { requireChat } from '../kinds/tables/require-chat.ts';
import { others } from '../parts/part-times.ts';
import { RowParts } from '../parts/row-parts.ts';
import { isRecordTable } from '../shared-tables.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { CompanyRecords } from './company-records.ts';
import { isFarewell } from './given-records.ts';
import { formsForMembers, pick } from './record-for-member.ts';
import { moveApart } from './settled-unit.ts';
import { idApart } from './taken-lines.ts';
import { timesOfChangeable } from './taken-tasks.ts';
import { isForCompany, isTaskWithCompany } from './to-company.ts';

/** Older than any change: on the member's other PCs, what they changed last of their own stays. */
const never = -Number.MAX_SAFE_INTEGER;

/** On a member's PC: a record of the company. What it leaves out, such as a chat's pin, is this PC's own and stays. */
export function fromCompany(
  services: AnnounceRecordNeeds & Pick<Services, 'agentCore'>,
  company: CompanyRecords,
  given: SyncUnitWire,
  from: SyncPeer,
  personId: string,
): Admitted | undefined {
  const unit = withoutLeadersMark(given);
  const { k, id } = unit;
  if (k === 'record') return isAgentHere(services, company, id.split('/')[0] ?? '') ? { wire: unit } : undefined;
  const kind = formsForMembers[k] && services.sync.records.kind(k);
  if (!kind || kind.isOutside) return undefined;
  const here = kind.has(id) ? kind.read(id) : undefined;
  if (!isOfCompany(services, company, unit, here) || (!here && unit.s && isFarewell(unit.s))) return undefined;

  // Somebody else's line has come to the company under the id of one that this member wrote.
  if (k === 'messages' && here?.author_id === humanId && unit.s && unit.s.author_id !== humanId)
    moveApart(services, here, idApart(id, personId), { from, at: unit.at, v: unit.v, first: false });
  if (handsEndFirst(services, company, unit, here)) return undefined;
  dropOwnVersion(services, company, unit, here);
  if (k !== 'messages') {
    const isTakenUp = here !== undefined && !company.has(unit);
    company.noteOrigin(unit, from.id);
    // Pages offer other things for it from now on, even when the company has changed nothing of it.
    if (isTakenUp && isRecordTable(k)) services.db.afterCommit(() => announceRecord(services, k, id));
    const local = services.sync.records.units.get(k, id);
    // Its first word counts also where the member has changed the record since: what differs from it goes back.
    if (!local || !company.received(unit) || compareUnits(unit, local) > 0) company.noteReceived(unit);
  }
  const wire = { ...unit, s: mergedState(unit, here, { from, now: services.clock.now() }) };
  const instructions = k === 'agents' ? unit.s?.instructions : undefined;
  if (typeof instructions !== 'string') return { wire };
  const arrived = () => services.agentCore.created(services.agents.require(id), instructions);
  // Another PC of the company may have sent the same version before it had the instructions itself.
  if (here && instructions && !services.agents.instructions(id).forOwnerAlone()) services.db.afterCommit(arrived);
  return { wire, arrived };
}

/** By it, somebody else's words would order as much here as those of this PC's person. No company sends one that wasn't altered. */
function withoutLeadersMark(unit: SyncUnitWire): SyncUnitWire {
  const [column, mark] = { messages: ['meta', 'pc'], tasks: ['ledger', 'partner'] }[unit.k] ?? [];
  const marks = column === undefined ? undefined : jsonObject<JsonObject>(unit.s?.[column]);
  if (!unit.s || !column || !mark || marks?.[mark] === undefined) return unit;
  const { [mark]: _, ...rest } = marks;
  return { ...unit, s: { ...unit.s, [column]: toJson(rest) } };
}

/** A private chat whose name a task of the company bore would be the room of that task, and a later one of this PC too. */
function isNameOfOwn(
  { chats, numbers }: Pick<Services, 'numbers' | 'chats'>,
  company: CompanyRecords,
  id: string,
): boolean {
  if (chats.get(id)) return !company.has({ k: 'conversations', id }) && !company.has({ k: 'tasks', id });
  const stamp = parseStamp(id);
  return stamp !== undefined && stamp.device === numbers.self()?.device && stamp.counter > numbers.counter();
}

function isAgentHere({ pcs }: Pick<Services, 'pcs'>, company: CompanyRecords, id: string): boolean {
  return company.has({ k: 'agents', id }) && !pcs.agentElsewhere(id);
}

/**
 * The company has a say in its own records and in what this member has handed to it. Ids can be guessed: it takes over no
 * private chat by naming it, and gives no work to an agent of the member's own.
 */
function isOfCompany(
  services: Pick<Services, 'db' | 'numbers' | 'agents' | 'chats' | 'tasks' | 'people'>,
  company: CompanyRecords,
  { k, id, s }: SyncUnitWire,
  here: JsonObject | undefined,
): boolean {
  if (k === 'messages') {
    const chatIds = [here, s].flatMap((line) => (line ? asText(line.conversation_id) : []));
    return chatIds.every((chatId) => {
      if (company.has({ k: 'conversations', id: chatId })) return true;
      // One that was begun while the link came up follows the lines that were said in it.
      requireChat(services.db, chatId);
      return false;
    });
  }
  const isForOwnAgent = s?.assignee_kind === 'agent' && services.agents.get(asText(s.assignee_id)) !== undefined;
  if (k === 'tasks' && isForOwnAgent && !company.has({ k: 'agents', id: asText(s?.assignee_id) })) return false;
  if (!here) return !isNameOfOwn(services, company, id);
  if (company.has({ k, id })) return true;
  // Either side opens the room of a task, and it comes before the task.
  if (k === 'conversations') return isForCompany(services, company, id);
  return k === 'tasks' && isTaskWithCompany(services, company, taskFromRow({ ...here, id }));
}

/**
 * The member had ended the task before they heard that somebody else has it, and may read it no longer. The company hears of
 * that end first, and takes the task away once more.
 */
function handsEndFirst(
  { sync: { records } }: Pick<Services, 'sync'>,
  company: CompanyRecords,
  unit: SyncUnitWire,
  here: JsonObject | undefined,
): boolean {
  const [local, received] = [records.units.get(unit.k, unit.id), company.received(unit)];
  if (unit.k !== 'tasks' || unit.s || !here || !local || !received?.cells || received.endsHere) return false;
  const { status } = taskFromRow({ ...here, id: unit.id });
  const isUnheard = isClosedStatus(status) && status !== received.cells.status;
  if (!isUnheard || local.at > unit.at || parseStamp(local.v)?.user !== records.self()?.user) return false;
  company.noteEnd(unit, received);
  records.stamp({ ...local, at: unit.at + 1 });
  return true;
}

/**
 * What was changed here of a record that is the company's to change is no version of it: it would keep the company's out.
 * Of the member's own tasks it is one.
 */
function dropOwnVersion(
  { sync: { records } }: Pick<Services, 'sync'>,
  company: CompanyRecords,
  { k, id }: SyncUnitWire,
  here: JsonObject | undefined,
): void {
  const [unit, received] = [records.units.get(k, id), company.received({ k, id })];
  // Theirs, or ended by them before they heard that it had changed hands.
  const isTheirs =
    k === 'tasks' &&
    ((here?.assignee_kind === 'human' && here.assignee_id === null) || here?.status !== received?.cells?.status);
  if (!unit || !received || isTheirs || parseStamp(unit.v)?.user !== records.self()?.user) return;
  records.units.put(k, id, { ...unit, v: received.v, at: received.at });
}

/** The company's word stands, whatever was changed here meanwhile. */
function mergedState(
  { k, at, s }: SyncUnitWire,
  here: JsonObject | undefined,
  { from, now }: { from: SyncPeer; now: number },
): JsonObject | null {
  if (!here) return s;
  // An agent that is gone from the member's sight works elsewhere. Its name stays with what it said.
  if (!s) return k === 'agents' ? { ...here, archived_at: at, device_id: from.id } : null;
  // Of what the member may change too, the later stays.
  const times = { ...(k === 'tasks' && timesOfChangeable(s, here)), [others]: at };
  if (k === 'tasks') return keepOwn(k, here, { ...here, ...s, times });
  if (k !== 'conversations') return { times, ...here, ...s };
  const members = asObjects(here.members);
  if (!isFarewell(s)) {
    const settled = settledMembers(members, asObjects(s.members), now);
    const state = keepOwn(k, here, { times, ...here, ...s, members: settled });
    // Whoever left a chat finds it among the archived ones, and on the list again once they are back.
    const isBack = hasLeft(members) && !hasLeft(settled);
    return isBack ? { ...state, archived_at: null, times: { ...asObject(state.times), archived_at: at } } : state;
  }
  const [own] = asObjects(s.members);
  return {
    times,
    ...here,
    archived_at: here.archived_at ?? at,
    members: members.map((member) => (member.member_id === own?.member_id ? { ...member, ...own } : member)),
  };
}

/** The company's word on a record that is `here` already, with all that is the member's own as it stands. */
function keepOwn(table: 'conversations' | 'tasks', here: JsonObject, came: JsonObject): JsonObject {
  const state = { ...came };
  const times = { ...asObject(came.times) };
  for (const [column, entry] of Object.entries<SharedColumn>(sharedColumns[table])) {
    if (entry.own && here[column] !== undefined) {
      state[column] = here[column];
      times[RowParts.of(table)?.nameOf(column) ?? column] = never;
    }
    if (!entry.fields || column !== 'settings') continue;
    const [ours, theirs] = [here, came].map((row) => jsonObject<JsonObject>(row[column]) ?? {}) as [
      JsonObject,
      JsonObject,
    ];
    const isOwn = (name: string) => entry.fields?.[name]?.own || !entry.fields?.[name]?.member;
    const own = Object.keys({ ...ours, ...theirs }).filter(isOwn);
    for (const name of own) {
      delete theirs[name];
      times[`${column}.${entry.fields[name]?.with ?? name}`] = never;
    }
    state[column] = canonicalJson({ ...theirs, ...pick(ours, own) });
  }
  return { ...state, times };
}

function hasLeft(members: JsonObject[]): boolean {
  return members.some(({ member_id, left_at }) => member_id === humanId && left_at !== null);
}

/** The company says who is in its chats: nobody else is, and no later time here says otherwise. */
function settledMembers(here: JsonObject[], came: JsonObject[], now: number): JsonObject[] {
  const lastMove = ({ joined_at, left_at }: JsonObject) => Math.max(asNumber(joined_at) ?? 0, asNumber(left_at) ?? 0);
  const isIn = ({ left_at }: JsonObject) => (left_at ?? null) === null;
  const before = new Map(here.map((member) => [member.member_id, member]));
  const settled = came.map((member) => {
    const known = before.get(member.member_id);
    before.delete(member.member_id);
    const isLater = !known || lastMove(known) < lastMove(member);
    if (isLater || (lastMove(known) === lastMove(member) && isIn(known) === isIn(member))) return member;
    const at = lastMove(known) + 1;
    return isIn(member) ? { ...member, joined_at: at } : { ...member, left_at: at };
  });
  return [
    ...settled,
    // Until now, an agent of the member's own was there, and what it was told is not for the company.
    ...[...before.values()].map((member) => ({
      ...member,
      left_at: member.left_at ?? Math.max(lastMove(member) + 1, now),
    })),
  ];
}
