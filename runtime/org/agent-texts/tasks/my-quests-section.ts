import type { Task } from '../../../../common/records/task.ts';
import { sortTasks, workOrder } from '../../../../common/tasks/task-order.ts';
import { isOpenTask, isPaused, standsStillSince, stuckAfterMs } from '../../../../common/tasks/task-state.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { asLines, dotted, quoted, section } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { looseTodos, ownQuestIds } from '../../../tasks/store/work-queries.ts';
import type { Shown, TurnReader } from '../../../turns/reader/turn-reader.ts';
import { nextReminder, questLine } from './quest-line.ts';
import { giverText, planProgress, type TaskWords, taskAgeText, taskWords, todoStatus } from './task-words.ts';

const maxOther = 5;
/** Some of them may be for models at home alone. */
const maxLookedThrough = 100;
const maxGiven = 500;
const maxStuck = 3;

export function myQuestsSection(services: Services, reader: TurnReader, zone: string, withAge = false): string {
  const { agentId } = reader;
  const wording = taskWords(services, agentId, zone);
  const own = reader.tasks(ownQuestIds(services.db, agentId).flatMap((id) => services.tasks.get(id) ?? []));
  const quests = sortTasks(own.filter(isOpenTask), workOrder);
  const loose = looseTodos(services.db, agentId, reader.seesAll ? maxOther : maxLookedThrough);
  const open = reader.tasks(loose.first);
  const count = loose.count - (loose.first.length - open.length);
  const otherLines = open.slice(0, maxOther).map((todo) => todoLine(todo, wording, withAge));
  return asLines([
    '## My quests',
    ...quests.map((quest) => questLine(quest, wording, nextReminder(services, quest), withAge)),
    quests.length + count === 0 && 'Nothing open of mine.',
    section('Other:', otherLines),
    count > maxOther && `(+${count - maxOther} more – tasks.list {skip: ${maxOther}})`,
    givenAway(services, reader, wording, new Set(quests.map(({ id }) => id))),
  ]);
}

function todoLine(todo: Shown<Task>, wording: TaskWords, withAge: boolean): string {
  return `- ${dotted([
    todo.id,
    todoStatus(todo, wording),
    brief(todo.title, 100),
    giverText(todo, wording),
    wording.whoseWords(todo),
    withAge && taskAgeText(todo, wording),
    planProgress(todo),
  ])}`;
}

/** Without the quests that are shown already, and their steps. */
function givenAway(
  { tasks, clock }: Services,
  reader: TurnReader,
  wording: TaskWords,
  shownQuests: ReadonlySet<string>,
): string {
  const all = reader.tasks(tasks.repo.list({ givenBy: wording.agentId, includeSteps: true, limit: maxGiven }));
  const given = all.filter(({ id, parentId = id }) => !shownQuests.has(id) && !shownQuests.has(parentId));
  if (given.length === 0) return '';
  const stuck = given
    .flatMap((task) => {
      const since = stuckSince(task, clock.now());
      return since === undefined ? [] : { task, since };
    })
    .sort((a, b) => a.since - b.since)
    .slice(0, maxStuck);
  return asLines([
    `Given away: ${given.length}${all.length >= maxGiven ? '+' : ''} open (tasks.list {given: true}).`,
    ...stuck.map(
      ({ task, since }) =>
        `- ${task.id} ${quoted(task.title, 80)} – ${wording.ownerOf(task)}, stuck since ${wording.day(since)}`,
    ),
  ]);
}

/** What has no owner yet or was paused stands still at once. */
function stuckSince(task: Task, now: number): number | undefined {
  if (task.assigneeKind === 'team') return task.createdAt;
  if (isPaused(task)) return task.waitingOn?.since;
  const since = standsStillSince(task);
  return since > now - stuckAfterMs.shown ? undefined : since;
}
