import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { Changeable } from '../../../common/methods/task-fields.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus, isQuest } from '../../../common/tasks/task-state.ts';
import { isDayOnly } from '../../../common/time/day-start.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { changedList, changedText } from '../../tools/text-changes.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { checkNotPrivate } from '../work/changes/finish-task.ts';
import type { TaskPatch } from '../work/changes/task-patch.ts';
import { holderOf } from '../work/giving/work-target.ts';
import { alreadyFinishedNote } from '../work/taken/taken-task-note.ts';
import { refusePrivateWork } from '../work/texts.ts';
import { findTask, questTarget } from './find-task.ts';
import { changedChecklist } from './hand-over-points.ts';
import { personTimeCheck } from './person-time-check.ts';
import { checkDoneWhen, readOwner } from './read-owner.ts';
import { readTime, refuseDayLength, refuseQuestTime } from './read-time.ts';
import { readWait } from './read-wait.ts';
import type { UpdateArgs } from './task-arguments.ts';
import { plainFields } from './task-arguments.ts';

const maxNotes = 20_000;

interface CheckedUpdate {
  patch: TaskPatch;
  /** Set when the task changes hands. */
  newOwner?: string;
  followUp?: string;
  /** The person's lines from which the agent alone read the time. */
  timeFrom: Shown<Message>[];
}

/** Everything that can be refused before the first write. */
export function checkUpdate(context: ToolContext, task: TaskView, args: UpdateArgs): CheckedUpdate {
  const { services } = context;
  const { title, notes, doneWhen, minutes, plan } = args;
  const closing = isClosedStatus(args.status);
  const finished = closing && alreadyFinishedNote(context.services, task, context.agent.id);
  if (finished) throwBadRequest(finished);
  const owner = args.for?.trim() ? readOwner(context, args.for) : holderOf(task);
  const newOwner = owner === holderOf(task) ? undefined : owner;
  const time = readTime(context, 'at', args.at);
  if (isQuest(task) && (time || minutes !== undefined)) refuseQuestTime();
  const questId = args.quest === undefined ? task.parentId : questTarget(context, args.quest);
  const isNew = time && (time.at !== task.at || !isHumanId(owner));
  const timeFrom = isNew ? personTimeCheck(context, { owner, at: time.at, questId, taskId: task.id }) : [];
  const dayOnly = time === undefined ? isDayOnly(task, personZone(services)) : time?.dayOnly;
  if (dayOnly && minutes !== undefined) refuseDayLength();
  if (closing && !args.result?.trim()) {
    throwBadRequest('A to-do or quest I close says in result what came out, or why it is no longer needed.');
  }
  if (task.private && !isHumanId(owner)) refusePrivateWork(task);
  if (closing) checkNotPrivate(services, task);
  if (newOwner) checkDoneWhen(context, newOwner, doneWhen ?? task.doneWhen);
  const wait = waitOfUpdate(context, task, args);
  const idsOf = (ids?: readonly string[]) => ids?.map((id) => findTask(context, id).id);

  const patch = dropUndefined<TaskPatch>({
    checklist: plan && changedChecklist(task, plan),
    title: title?.trim() || undefined,
    notes: notes && changedNotes(services, task, notes),
    doneWhen: doneWhen === undefined ? undefined : doneWhen.trim() || null,
    at: time === null ? null : time?.at,
    minutes: time?.dayOnly ? null : minutes,
    ...plainFields(args),
    parentId: questId === task.parentId ? undefined : (questId ?? null),
    dependsOn: changedList(task.dependsOn ?? [], idsOf(args.after), idsOf(args.notAfter)),
    status: wait ? 'waiting' : args.status === 'open' ? 'open' : undefined,
    waitingOn: wait?.waitingOn,
  } satisfies TaskPatch & Record<Changeable, unknown>);
  return { patch, newOwner, followUp: wait?.followUp, timeFrom };
}

function changedNotes(services: Services, { notes = '' }: Task, changes: NonNullable<UpdateArgs['notes']>): string {
  const text = changedText(services, notes, changes, 'the notes');
  if (text.length > maxNotes) throwBadRequest(`The notes hold at most ${maxNotes} characters.`);
  return text;
}

function waitOfUpdate(context: ToolContext, task: Task, { status, waiting, until }: UpdateArgs) {
  if (until !== undefined && status && status !== 'waiting') throwBadRequest('until needs a waiting task.');
  if (waiting === undefined && until === undefined && status !== 'waiting') return undefined;
  const text =
    waiting ?? task.waitingOn?.why ?? throwBadRequest('A wait names what it waits on, in one line (waiting).');
  return readWait(context, text, until, task);
}
