// The task and block methods act as the person. These checks keep an agent from using that.

import { singleChoiceOf } from '../../common/blocks/answers/single-choice.ts';
import { humanId } from '../../common/ids.ts';
import { asObject, type JsonObject } from '../../common/json.ts';
import type { Task } from '../../common/records/task.ts';
import { assigneeOf } from '../../common/tasks/task-state.ts';
import type { Services } from '../services.ts';
import { readTakeover } from '../storage/takeover-record.ts';
import { blockTodo } from '../tasks/asks/block-todo.ts';
import { checkNotPrivate } from '../tasks/work/changes/finish-task.ts';
import { parseWorkTarget } from '../tasks/work/giving/work-target.ts';
import { refusePrivateWork } from '../tasks/work/texts.ts';
import { type AgentNeed, type NeedOfCall, needOfCall } from './agent-need.ts';

interface WorkCall {
  method: string;
  params: JsonObject;
  /** The stored tasks that the call would change. */
  tasks: Task[];
}

const readers = ['tasks.get', 'tasks.list', 'todos.list'];
const answering = ['tasks.answerCard', 'todos.decline', 'blocks.answer'];
const ending = [...answering, 'tasks.finish', 'tasks.delete', 'todos.remove', 'todos.stopRepeating'];

export function workCallOf(
  services: Pick<Services, 'db' | 'chats' | 'tasks'>,
  method: string,
  params: JsonObject,
): WorkCall {
  const changesWork = method === 'blocks.answer' || (/^(tasks|todos)\./.test(method) && !readers.includes(method));
  return { method, params, tasks: changesWork ? namedTasks(services, params) : [] };
}

/** What the call needs, by its method and by the work that it would change. */
export function needOfWork(
  services: Pick<Services, 'paths'>,
  call: WorkCall,
  declared: AgentNeed,
  agentId?: string,
): NeedOfCall {
  return answerNeed(services, call) ?? needOfCall(declared, call.params, agentId);
}

/** The rule of a call that answers what was asked of a person; nothing for any other call. */
function answerNeed(services: Pick<Services, 'paths'>, call: WorkCall): 'person' | 'person-secure' | undefined {
  const { method, tasks } = call;
  if (restoresOldData(services, call)) return 'person';
  const answers = answering.includes(method) || (method === 'tasks.finish' && tasks.some(isAskedOfPerson));
  return answers ? 'person-secure' : undefined;
}

/** As with its tools, an agent helps around "Only me" work, but neither ends it nor takes it from the person. */
export function checkPrivateWork(services: Pick<Services, 'tasks'>, { method, params, tasks }: WorkCall): void {
  const patch = asObject(params.patch);
  const takesAway =
    method === 'tasks.undo' ||
    (method === 'tasks.update' && 'private' in patch && patch.private !== true) ||
    (method === 'tasks.give' && parseWorkTarget(String(params.to), humanId).kind !== 'human');
  for (const task of tasks) {
    if (ending.includes(method)) checkNotPrivate(services, task);
    else if (takesAway && task.private) refusePrivateWork(task);
  }
}

function namedTasks(
  services: Pick<Services, 'db' | 'chats' | 'tasks'>,
  { id, ids, messageId, blockIndex }: JsonObject,
): Task[] {
  const named = [id, ids].flat().map((one) => (typeof one === 'string' ? services.tasks.repo.get(one) : undefined));
  const inLine = typeof messageId === 'string' && typeof blockIndex === 'number';
  return [...named, inLine ? blockTodo(services, messageId, blockIndex) : undefined].flatMap((task) => task ?? []);
}

function isAskedOfPerson(task: Task): boolean {
  return task.assigneeKind === 'human' && (task.widget !== undefined || task.createdBy !== assigneeOf(task));
}

/** That answer restarts the app on other data, whose security settings are its own. */
function restoresOldData({ paths }: Pick<Services, 'paths'>, { params, tasks }: WorkCall): boolean {
  const answer = params.answer ?? { choice: params.choice };
  const result = { summary: '', evidence: [], verification: 'reported_by_human' as const, answer };
  if (singleChoiceOf({ status: 'done', result }) !== 'restore') return false;
  const takeover = readTakeover(paths);
  return tasks.some(({ id }) => id === takeover?.consentTaskId || id === takeover?.restoreTaskId);
}
