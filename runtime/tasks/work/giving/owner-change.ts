// What the old and the new owner of a task hear when it changes hands.

import { isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import { originChatId } from '../../../../common/origin.ts';
import type { Task } from '../../../../common/records/task.ts';
import { handOverEnds, type ReturnEnd } from '../../../../common/tasks/hand-over-ends.ts';
import { assigneeOf, assignerOf, isPaused, lastMoved } from '../../../../common/tasks/task-state.ts';
import { brief, capitalized, cutText } from '../../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../../common/text/plain-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import { ensureTaskRoom, type TaskRoomNeeds } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { colleagueCanSeeTask } from '../../../visibility/readable-tasks.ts';
import { notifyOfEnd } from '../announcements/notify-of-end.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';
import { quotedTitle, titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { lastWorkerOf, leaveWork, takeUpComments, wakeForComments } from './leave-work.ts';

export function releaseFormerOwner(services: Services, before: Task, after: Task, by: string): void {
  const holder = assigneeOf(before);
  if (isPersonId(holder) && ![by, assigneeOf(after)].includes(holder)) {
    const id = colleagueCanSeeTask(services.db, holder, after) ? after.id : undefined;
    notifyOfEnd(services, holder, { title: before.title, id }, 'takenBack', memberDisplayName(services, by));
  }
  takeUpComments(services, before);
  const former = lastWorkerOf(before);
  if (!former || former === after.assigneeId) return;
  leaveWork(services, former, after);
  if (before.assigneeKind === 'agent') stopTaskTurns(services, after, by);
}

/** Of work that one person gave another, who gives it on. */
export function tellGivenOn(services: Services, before: Task, after: Task, by: string, note?: string): void {
  const giver = assignerOf(before);
  const isHandedOn = isHumanId(by) && by === assigneeOf(before) && isHumanId(giver);
  if (!isHandedOn || [by, assigneeOf(after)].includes(giver)) return;
  const to = after.assigneeKind === 'team' ? 'the team' : memberDisplayName(services, assigneeOf(after));
  const about = presentTexts([`To ${to}`, note]).join(' · ');
  notifyOfEnd(services, giver, after, 'givenOn', memberDisplayName(services, by), about);
}

/** A task for the team is placed first; its owner is told once it has one. */
export function tellNewOwner(services: Services, task: Task, by: string): void {
  if (isPaused(task)) return;
  const owner = assigneeOf(task);
  const giver = capitalized(memberDisplayName(services, by));
  if (task.assigneeKind === 'team') {
    services.db.afterCommit(() => void placeTask(services, task.id));
  } else if (task.assigneeKind === 'agent') {
    if (owner === by && (task.kind === 'quest' || services.tasks.isRunning(task.id, owner))) return;
    const note =
      owner === by ? undefined : `${giver} gave me ${quotedTitle(task, 120)}.${whereItStands(services, task)}`;
    const conversationId = wakeForComments(services, owner, task);
    wakeOrNotify(services, owner, {
      reason: 'task',
      taskId: task.id,
      conversationId,
      note,
      wokenBy: wordsOfTasks(task),
    });
  } else if (owner !== by) {
    const title = `${giver}: ${cutText(task.title, 80)}`;
    const about = { body: plainSnippet(task.notes, 160), taskId: task.id, toldIn: originChatId(task.origin) };
    wakeOrNotify(services, owner, { kind: 'todo', title, ...about });
  }
}

/** Whoever gave the task has it again, and reads who does not go on with it, and why. */
export function tellReturned(services: Services, before: Task, after: Task, end: ReturnEnd, reason = ''): void {
  const owner = assigneeOf(after);
  const former = memberDisplayName(services, assigneeOf(before));
  if (after.assigneeKind !== 'agent') {
    notifyOfEnd(services, owner, after, end, former, reason);
    return;
  }
  const title = handOverEnds[end].title(titleAndId(after, 120), former);
  // Quoted, or their words would pass for the news itself.
  const why = reason && ` – "${brief(reason, 300).replaceAll('"', "'")}"`;
  const note = `${title}${why}. It is mine again: I find another way, or say what is missing.`;
  wakeOrNotify(services, owner, { reason: 'task', taskId: after.id, note, wokenBy: wordsOfTasks(after) });
}

/** `by` had it before and has done it, which two PCs may hear at once. Whether more is to do is for its holder to say. */
export function tellDoneBefore(
  services: TaskRoomNeeds & Pick<Services, 'bus' | 'settings' | 'wakes' | 'notifications'>,
  task: Task,
  by: string,
  summary = '',
): void {
  const [holder, former] = [assigneeOf(task), memberDisplayName(services, by)];
  const text = presentTexts([handOverEnds.doneBefore.title(brief(task.title, 80), former), summary]).join(' · ');
  services.chats.send({
    conversationId: ensureTaskRoom(services, task.id).id,
    authorId: systemId,
    kind: 'status',
    body: text,
    meta: { status: { type: 'handoff', text, details: { taskId: task.id, from: by, to: holder } } },
    taskId: task.id,
    clientId: `done-before:${by}:${lastMoved(task)}`,
  });
  if (task.assigneeKind === 'agent')
    wakeOrNotify(services, holder, { reason: 'task', taskId: task.id, note: text, wokenBy: wordsOfTasks(task) });
  else notifyOfEnd(services, holder, task, 'doneBefore', former, summary);
}

/** A search finds no other agent's notes, so whoever takes over from an archived one is told where they lie. */
function whereItStands({ agents }: Services, { ledger }: Task): string {
  const former = agents.get(ledger.left?.at(-1)?.by ?? '');
  if (!former) return '';
  const { id, name } = former;
  return ` ${name} had it before: agents.log (${id}) shows how far the work is, memory.browse (agents/${id}) what ${name} noted.`;
}

export async function placeTask({ log, ownership }: Services, taskId: string): Promise<void> {
  await guardedAsync(log, 'placing a task failed', () => ownership.place(taskId), { taskId });
}
