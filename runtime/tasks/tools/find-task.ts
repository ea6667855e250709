import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { severalText } from '../../../common/named.ts';
import { originChatId } from '../../../common/origin.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus, rootTaskId } from '../../../common/tasks/task-state.ts';
import { quoted } from '../../../common/text/wording.ts';
import { contextChatId, isChatMember } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';

const maxNamed = 5;

export function findTask(context: ToolContext, given: string | undefined): Shown<TaskView> {
  const id = given?.trim();
  const task = id ? (context.services.tasks.get(id) ?? calledTask(context, id)) : undefined;
  const seen = context.reader.task(task);
  if (seen) return seen;
  if (task) throw new OstrelError('forbidden', `${context.reader.why}. Not ${task.id}.`);
  throw new OstrelError('not_found', `${missingText(context, id)} ${openWorkLine(context)}`);
}

/** By its title, or by the id beside it: agents read both together. */
function calledTask({ services, reader }: ToolContext, said: string): TaskView | undefined {
  const named = reader.tasks(services.tasks.repo.openCalled(unquoted(said)));
  if (named.length > 1)
    throwBadRequest(
      severalText(
        said,
        named.map(({ id, title }) => ({ id, name: title })),
      ),
    );
  const [id, another] = said.match(/\b\d+\.\d+\.\d+\b/g) ?? [];
  const meant = named[0]?.id ?? (another ? undefined : id);
  return meant === undefined ? undefined : services.tasks.get(meant);
}

function unquoted(said: string): string {
  return said.replace(/^["“„'](.*)["”“']$/, '$1');
}

function missingText(context: ToolContext, id: string | undefined): string {
  if (id) return `No quest or to-do "${id}" for me.`;
  const current = currentTask(context);
  return current
    ? `This may be about ${current.id} or about something else, so I name the quest or to-do by its id.`
    : 'This turn is about no quest or to-do of its own, so I name one by its id.';
}

/** The task that the agent's prompt shows as the current one. */
export function currentTask({ services, taskId, split }: ToolContext): Task | undefined {
  const id = taskId ?? split?.parentTaskId;
  return id ? services.tasks.repo.get(id) : undefined;
}

/**
 * The task that what a turn adds belongs to. A line in an ordinary chat may be about anything, so a turn that it began
 * has none.
 */
export function turnTask(context: ToolContext): Task | undefined {
  const { tasks, runs } = context.services;
  const task = context.taskId ? tasks.repo.get(context.taskId) : undefined;
  if (!task) return undefined;
  const room = context.conversationId ? tasks.repo.get(context.conversationId) : undefined;
  const counts = room ? rootTaskId(room) === rootTaskId(task) : runs.get(context.runId)?.trigger !== 'message';
  return counts ? task : undefined;
}

/** The id of the quest that a to-do goes into. One that the turn has closed gets no more, unless the agent names it. */
export function questTarget(context: ToolContext, given: string | undefined): string | undefined {
  if (given?.trim() === 'none') return undefined;
  if (given?.trim()) return rootTaskId(findTask(context, given));
  const task = turnTask(context);
  return task && context.services.tasks.repo.openQuestOf(task);
}

/**
 * What a note is about, and in which chat it comes back. What the turn has closed hears no more, unless the agent names it: then
 * the note goes to its quest, or to where the work was asked for.
 */
export function noteTarget(context: ToolContext, about = ''): Pick<Schedule, 'taskId' | 'conversationId'> {
  const conversationId = contextChatId(context);
  const given = about.trim();
  if (given === 'none' || (!given && !context.taskId)) return { conversationId };
  // When it is unclear whether the turn's task is meant, the agent is made to say.
  const task = findTask(context, given || turnTask(context)?.id);
  const quest = isClosedStatus(task.status) && !given ? context.services.tasks.repo.openQuestOf(task) : task.id;
  if (quest) return { taskId: quest, conversationId };
  const asked = originChatId(task.origin);
  return asked && isChatMember(context, asked) ? { conversationId: asked } : { taskId: task.id, conversationId };
}

function openWorkLine({ services, agent, reader }: ToolContext): string {
  const open = reader.tasks(services.tasks.repo.openFor(agent.id)).slice(0, maxNamed);
  if (open.length === 0) return 'I have nothing open (tasks.list shows the work).';
  return `My open work: ${open.map(({ id, title }) => `${id} ${quoted(title, 60)}`).join(', ')} (tasks.list has all).`;
}
