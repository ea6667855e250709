import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isOpenTask, isQuest, openStatuses, rootTaskId } from '../../../common/tasks/task-state.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { asLines, dotted, joined, section } from '../../../common/text/wording.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { myQuestsSection } from '../../org/agent-texts/tasks/my-quests-section.ts';
import { nextReminder, questLine } from '../../org/agent-texts/tasks/quest-line.ts';
import {
  plannedText,
  planProgress,
  type TaskWords,
  taskAgeText,
  taskStatusText,
  taskWords,
} from '../../org/agent-texts/tasks/task-words.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { type OpenWork, similarOpenWork } from '../similar/similar-open-work.ts';
import { ownQuestIds } from '../store/own-work.ts';
import type { TaskFilter } from '../store/task-filter.ts';
import { holderOf, teamWord } from '../work/giving/work-target.ts';
import { findTask } from './find-task.ts';
import { readOwner } from './read-owner.ts';
import { taskCardView } from './task-card-view.ts';

const endedDays = 14;
const maxEnded = 50;
const maxFound = 10;
const maxOpen = 500;
const maxOther = 30;

export const listTasksTool = defineTool({
  name: 'tasks.list',
  description:
    'Shows the work as it stands: my quests one line each, or one quest or to-do whole. With an id I see every to-do in it, for me, my colleagues and the person, with who, when and since when, and its thread. What I gave away is no longer mine: given shows it, with who has it and how it stands.',
  direct: ['always'],
  fields: {
    id: is.text().maybe().about('One quest or to-do, whole.'),
    who: is.text().maybe().about('"me" (default), a colleague or a person by name or id, "person", or "all".'),
    search: is.text(2000).maybe().about('Words, a line or a title, whose open work I want to find.'),
    done: is.boolean.maybe().about(`What ended in the last ${endedDays} days.`),
    given: is.boolean.maybe().about('What I gave away that is still open.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ id, given }) =>
    reversibleEffect(id ? `Read ${id}` : given ? 'List what I gave away' : 'List the work', id),
  run({ id, who, search = '', done, given }, context) {
    if (id?.trim()) return taskCardView(context, findTask(context, id));
    const { services, agent } = context;
    const wording = taskWords(services, agent.id, personZone(services));
    const { isOwner } = context.reader;
    if (given && isOwner)
      return workLines(services, wording, givenAway(context)) || 'I gave away nothing that is still open.';

    const words = search.trim();
    const whose = who?.trim() || (words ? 'all' : 'me');
    const heldBy = whose.toLowerCase() === 'all' ? undefined : readOwner(context, whose);
    if (heldBy === teamWord) throwBadRequest('Name me, a colleague, a person, "person" or "all".');
    if (!isOwner) {
      const ended = { completedSince: services.clock.now() - endedDays * dayMs };
      const which = given ? { givenBy: agent.id } : { heldBy: whose.toLowerCase() === 'me' ? agent.id : heldBy };
      return seenWork(context, { ...which, search: words, ...(done ? ended : { status: openStatuses }) });
    }
    if (done) return endedWork(context, wording, heldBy, words) || 'Nothing ended in that time.';
    if (words)
      return workLines(services, wording, foundWork(context, heldBy, words)) || 'No open work fits these words.';
    if (whose.toLowerCase() === 'me') return myQuestsSection(services, context.reader, wording.zone, true);
    return openWork(context, wording, heldBy) || 'Nothing open there.';
  },
});

/** One line for each task: a quest's own line would tell of all that is in it. */
function seenWork({ services, agent, reader }: ToolContext, filter: TaskFilter): string {
  const wording = taskWords(services, agent.id, personZone(services));
  const seen = reader.tasks(services.tasks.list({ ...filter, includeSteps: true, limit: maxOpen }));
  return (
    asLines(seen.map((task) => taskLine(task, { ...wording, whoseWords: () => '' }))) || `Nothing there. ${reader.why}.`
  );
}

function givenAway({ services, agent, reader }: ToolContext): Shown<TaskView>[] {
  const ownQuests = new Set(ownQuestIds(services.db, agent.id));
  const given = reader.tasks(services.tasks.list({ givenBy: agent.id, includeSteps: true, limit: maxOpen }));
  return given.filter((task) => !ownQuests.has(rootTaskId(task)));
}

function foundWork({ services, reader }: ToolContext, heldBy: string | undefined, words: string): Shown<TaskView>[] {
  const isOthers = (work: OpenWork) => heldBy !== undefined && holderOf(work) !== heldBy;
  const found = similarOpenWork(services, words, maxFound, (work) => isOthers(work) || !reader.seesTaskOf(work.id));
  return reader.tasks(found.flatMap(({ id }) => services.tasks.get(id) ?? []));
}

function endedWork(
  { services: { tasks, clock }, reader }: ToolContext,
  wording: TaskWords,
  heldBy: string | undefined,
  search: string,
): string {
  const completedSince = clock.now() - endedDays * dayMs;
  const ended = reader.tasks(tasks.repo.list({ heldBy, search, completedSince, includeSteps: true, limit: maxEnded }));
  return asLines(
    ended.map((task) => {
      const line = joined(' – ', [taskLine(task, wording, false), brief(task.result?.summary ?? '', 160)]);
      return dotted([line, taskAgeText(task, wording)]);
    }),
  );
}

function openWork({ services, reader }: ToolContext, wording: TaskWords, heldBy: string | undefined): string {
  const open = reader.tasks(services.tasks.list({ heldBy, status: openStatuses, includeSteps: true, limit: maxOpen }));
  const isLoose = (task: TaskView) => !isQuest(task) && !task.parentId;
  const questIds = new Set(open.filter((task) => !isLoose(task)).map(rootTaskId));
  const quests = reader.tasks([...questIds].flatMap((id) => services.tasks.get(id) ?? []).filter(isOpenTask));
  const other = open.filter(isLoose);
  const otherLines = other.slice(0, maxOther).map((todo) => taskLine(todo, wording));
  return asLines([
    workLines(services, wording, quests),
    section('Other:', otherLines),
    other.length > maxOther && `(+${other.length - maxOther} more)`,
  ]);
}

function workLines(services: Services, wording: TaskWords, work: Shown<TaskView>[]): string {
  return asLines(
    work.map((task) =>
      isQuest(task) ? questLine(task, wording, nextReminder(services, task), true) : taskLine(task, wording),
    ),
  );
}

function taskLine(task: Shown<Task>, wording: TaskWords, withAge = true): string {
  return `- ${dotted([
    task.id,
    holderOf(task) === wording.agentId ? 'me' : wording.ownerOf(task),
    taskStatusText(task, wording),
    isOpenTask(task) && plannedText(task, wording),
    brief(task.title, 120),
    task.parentId && `in ${task.parentId}`,
    isOpenTask(task) && wording.whoseWords(task),
    withAge && taskAgeText(task, wording),
    planProgress(task),
  ])}`;
}
