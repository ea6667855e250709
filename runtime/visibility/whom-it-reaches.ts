// Whom a step hands words or files to, compared with those whom its turn is for. The owner may hear of all that happens, and
// agents go on for the same people, so neither has to be asked about.
import { isDirectChat } from '../../common/chats/direct-pair.ts';
import { humanId, isHumanId } from '../../common/ids.ts';
import { originChatId, originScheduleId } from '../../common/origin.ts';
import { rootTaskId } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import { isColleague, isOutsider } from './colleague-ids.ts';
import { type ColleagueTurnNeeds, type ColleagueView, colleagueView } from './colleague-turn.ts';

export interface Reach {
  /** Members, by id. */
  people?: readonly string[];
  /** Whoever reads there. */
  chats?: readonly string[];
  /** What goes along: stored files, or paths as the agent names them. */
  files?: readonly string[];
}

type Needs = ColleagueTurnNeeds & Pick<Services, 'scheduler' | 'splits'>;
export type DirectNeeds = Pick<Services, 'runs' | 'tasks' | 'scheduler' | 'splits' | 'chats'>;

/** Those of them whom the turn is not for. */
export function strangersReached(
  services: Needs,
  runId: string | undefined,
  { people = [], chats = [] }: Reach,
): string[] {
  const view = colleagueView(services, runId);
  const found = [
    ...people.filter((id) => !mayTell(view, id)),
    ...chats.flatMap((id) => strangersIn(services, runId, id)),
  ];
  return [...new Set(found)];
}

/** Everybody in a chat but the owner and agents. */
export function othersIn(services: Pick<Services, 'chats'>, chatId: string): string[] {
  return membersOf(services, chatId).filter(isColleague);
}

/** A chat of the owner's with agents. What they say there is their own order, so others' matters reach them by a to-do. */
export function isOwnersAlone(services: Needs, runId: string | undefined, chatId: string): boolean {
  const view = colleagueView(services, runId);
  if (!view || view.isMail || view.readsFrom(chatId) !== undefined || hasAsked(services, runId, chatId)) return false;
  return membersOf(services, chatId).includes(humanId) && othersIn(services, chatId).length === 0;
}

/** A member may write to everybody of the company, and somebody outside to nobody but the owner. */
function mayTell(view: ColleagueView | undefined, id: string): boolean {
  if (!isColleague(id) || view?.people.includes(id)) return true;
  return !isOutsider(id) && !isForOutsiders(view);
}

function strangersIn(services: Needs, runId: string | undefined, chatId: string): string[] {
  const view = colleagueView(services, runId);
  if (hasAsked(services, runId, chatId)) return [];
  if (view && !isForOutsiders(view) && view.readsFrom(chatId) !== undefined) return [];
  const others = othersIn(services, chatId);
  // Somebody's 1:1 and a task's room stand for them. A group that is closed to the turn's people is more than its members.
  const isGroup = !services.tasks.repo.get(chatId) && membersOf(services, chatId).filter(isHumanId).length > 1;
  return others.filter((id) => !mayTell(view, id) || (view && isGroup && !view.people.includes(id)));
}

function isForOutsiders(view: ColleagueView | undefined): boolean {
  return view?.standing.some(isOutsider) === true;
}

function membersOf({ chats }: Pick<Services, 'chats'>, chatId: string): string[] {
  return chats.members(chatId).map(({ memberId }) => memberId);
}

/** An answer goes where the work came from: its chat, or the one where its task or reminder was ordered. */
export function hasAsked(services: Needs, runId = '', chatId: string): boolean {
  return chatsBehind(services, runId).includes(chatId);
}

/** The owner ordered the work in a chat with an agent that nobody else reads. */
export function isFromDirect(services: DirectNeeds, runId: string): boolean {
  return chatsBehind(services, runId).some((id) => {
    const chat = id === undefined ? undefined : services.chats.get(id);
    return chat !== undefined && isDirectChat(chat) && membersOf(services, chat.id).includes(humanId);
  });
}

function chatsBehind({ runs, tasks, scheduler, splits }: DirectNeeds, runId: string): (string | undefined)[] {
  const run = runs.get(runId);
  if (!run) return [];
  const part = run.splitId ? splits.turnFor(run.splitId) : undefined;
  const task = tasks.repo.get(run.taskId ?? part?.parentTaskId ?? '');
  return [
    run.conversationId,
    part?.parentConversationId,
    originChatId(run.origin),
    scheduler.get(originScheduleId(run.origin) ?? '')?.conversationId,
    ...(task ? [task.id, rootTaskId(task), task.conversationId, originChatId(task.origin)] : []),
  ];
}
