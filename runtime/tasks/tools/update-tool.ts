import { askedWords } from '../../../common/blocks/asked-words.ts';
import { changedList } from '../../../common/changed-list.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { Changeable } from '../../../common/methods/task-fields.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { holderOf, isClosedStatus, isQuest, teamWord } from '../../../common/tasks/task-state.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { isDayOnly } from '../../../common/time/day-start.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { withChanges } from '../../tools/text-changes.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { refusedAfter } from '../../tools/tool-result.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { plainValues } from '../plain-fields.ts';
import { checkNotPrivate } from '../work/changes/finish-task.ts';
import type { TaskPatch } from '../work/changes/task-patch.ts';
import { alreadyFinishedNote } from '../work/taken/taken-task-note.ts';
import { refusePrivateWork } from '../work/texts.ts';
import { closeTask } from './close-task.ts';
import { currentTask, findTask, questTarget } from './find-task.ts';
import { changedChecklist, handOverPoints } from './hand-over-points.ts';
import { personTimeCheck, withTheirWords } from './person-time-check.ts';
import { checkDoneWhen, readOwner, readTime, readWait, refuseDayLength, refuseQuestTime } from './read-arguments.ts';
import { type UpdateArgs, updateFields } from './task-arguments.ts';
import { reachOfUpdate } from './task-reach.ts';
import { taskResult } from './task-result.ts';

const maxNotes = 20_000;

export const updateTaskTool = defineTool({
  name: 'tasks.update',
  description:
    'Keeps a to-do or quest true: new words, a time, another owner, a wait, done or dropped. The person acts on what it says, so the moment it stops being true I change it, and I close it when it is done or no longer needed (a quest with everything in it).',
  direct: ['always'],
  fields: updateFields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedNow(context, args) {
    checkUpdate(context, taskOf(context, args), args);
    return undefined;
  },
  reaches: reachOfUpdate,
  describe({ id: given, status }, context) {
    const id = given ?? currentTask(context)?.id;
    return reversibleEffect(
      joined(' ', [status === 'done' ? 'Finish' : status === 'dropped' ? 'Drop' : 'Update', id]),
      id,
    );
  },
  async run(args, context) {
    const task = taskOf(context, args);
    const { patch, newOwner, followUp, timeFrom } = checkUpdate(context, task, args);
    const done: string[] = [];
    try {
      if (Object.keys(patch).length > 0) {
        writePatch(context, task, patch);
        done.push('changes saved');
      }
      const given = newOwner && (await giveOn(context, task, newOwner, args.effort));
      if (newOwner) done.push('handed over');
      const ending = isClosedStatus(args.status)
        ? closeTask(context, task, args.status, args)
        : { notHandedOver: await handOverPoints(context, task.id, args.plan) };
      return withTheirWords(
        taskResult(context, task.id, {
          followUp,
          ...ending,
          given,
          effort: idleEffort(args, newOwner),
          asked: askedStill(context, task, args),
        }),
        timeFrom,
      );
    } catch (error) {
      if (done.length === 0) throw error;
      return refusedAfter(done, errorText(error));
    }
  },
});

/** Nobody begins anew on work that stays where it is. */
function idleEffort({ effort, status }: UpdateArgs, newOwner: string | undefined): string | undefined {
  if (!effort || isClosedStatus(status) || (newOwner && !isHumanId(newOwner))) return undefined;
  return 'Not set: it goes with work that I give a colleague (for). My own is set by model.set.';
}

/** A question stands in a line, and whoever is asked answers that. */
function askedStill({ services }: ToolContext, { id }: Task, { title }: UpdateArgs): string | undefined {
  const { messageId, widget, status } = services.tasks.require(id);
  const question = messageId && widget && title && !isClosedStatus(status) ? askedWords(widget) : '';
  if (!question || question === title?.trim()) return undefined;
  return `They are still asked ${quoted(question, 160)}: for another question I drop this to-do and ask anew.`;
}

function taskOf(context: ToolContext, { id }: { id?: string }) {
  return findTask(context, id?.trim() || currentTask(context)?.id);
}

/** A to-do that takes another one in becomes a quest, but not for a move that is then refused. */
function writePatch({ services: { db, tasks }, agent }: ToolContext, task: Task, patch: TaskPatch): void {
  db.tx(() => {
    const { parentId } = patch;
    if (parentId && tasks.require(parentId).kind === 'todo') tasks.update(parentId, { kind: 'quest' }, agent.id);
    tasks.update(task.id, patch, agent.id);
  });
}

async function giveOn({ services, agent, fromPc }: ToolContext, { id }: Task, to: string, effort: string | undefined) {
  const { tasks } = services;
  await tasks.give(id, to, agent.id, { effort });
  if (to === teamWord) await tasks.placed(id, effort ? { effort } : undefined, agent.id);
  const owner = holderOf(tasks.require(id));
  if (owner === agent.id || fromPc !== undefined) return undefined;
  return `${capitalized(memberDisplayName(services, owner))} owns it now – it left my quests (a list further up in this session is older). I hear how it ends; tasks.list {given: true} shows it.`;
}

interface CheckedUpdate {
  patch: TaskPatch;
  /** Set when the task changes hands. */
  newOwner?: string;
  followUp?: string;
  /** The person's lines from which the agent alone read the time. */
  timeFrom: Shown<Message>[];
}

/** Everything that can be refused before the first write. */
function checkUpdate(context: ToolContext, task: TaskView, args: UpdateArgs): CheckedUpdate {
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
  else refuseEndings(args);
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
    ...plainValues(context, args),
    parentId: questId === task.parentId ? undefined : (questId ?? null),
    dependsOn: changedList(task.dependsOn ?? [], idsOf(args.after), idsOf(args.notAfter)),
    status: wait ? 'waiting' : args.status === 'open' ? 'open' : undefined,
    waitingOn: wait?.waitingOn,
  } satisfies TaskPatch & Record<Changeable, unknown>);
  return { patch, newOwner, followUp: wait?.followUp, timeFrom };
}

/** Who says what came out of open work may think that it is over by that. */
function refuseEndings({ result, evidence = [], alsoHandled = [] }: UpdateArgs): void {
  const said = Object.entries({ result: result?.trim(), evidence: evidence[0], alsoHandled: alsoHandled[0] });
  const names = said.flatMap(([name, value]) => (value ? name : []));
  if (names.length > 0)
    throwBadRequest(
      `Nothing was changed: only work that ends takes ${names.join(', ')}. status done or dropped ends it; of open work I keep it in notes.`,
    );
}

function changedNotes(services: Services, { notes = '' }: Task, changes: NonNullable<UpdateArgs['notes']>): string {
  const text = withChanges(services, notes, changes, 'the notes');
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
