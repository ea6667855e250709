import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isOpenTask, isQuest, openStatuses, rootTaskId } from '../../../common/tasks/task-state.ts';
import { brief, capitalized } from '../../../common/text/cut-text.ts';
import { asLines, dotted, joined, quoted, section } from '../../../common/text/wording.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { myQuestsSection } from '../../org/agent-texts/tasks/my-quests-section.ts';
import { nextNoteText, nextReminder, questLine } from '../../org/agent-texts/tasks/quest-line.ts';
import { taskCard, wholeCard } from '../../org/agent-texts/tasks/task-card.ts';
import { taskFocusLines } from '../../org/agent-texts/tasks/task-focus-lines.ts';
import {
  plannedText,
  planProgress,
  type TaskWords,
  taskAgeText,
  taskStatusText,
  taskWords,
} from '../../org/agent-texts/tasks/task-words.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { type ListCall, shownPart, skipField } from '../../tools/list-part.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { type OpenWork, similarOpenWork } from '../similar/similar-open-work.ts';
import type { TaskFilter } from '../store/task-filter.ts';
import { looseTodos, openRoots, ownQuestIds } from '../store/work-queries.ts';
import { holderOf, teamWord } from '../work/giving/work-target.ts';
import { findTask } from './find-task.ts';
import { readOwner } from './read-arguments.ts';

const threadLength = 30;
const endedDays = 14;
const maxEnded = 50;
const maxFound = 10;
const maxOpen = 500;
const maxLines = 100;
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
    ...skipField,
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ id, given }) =>
    reversibleEffect(id ? `Read ${id}` : given ? 'List what I gave away' : 'List the work', id),
  run(args, context) {
    const { id, who, search = '', done, given, skip, ...rest } = args;
    rest satisfies NothingElse;
    if (id?.trim()) return taskCardView(context, findTask(context, id));
    const { services, agent } = context;
    const wording = taskWords(services, agent.id, personZone(services));
    const list = { context, wording, call: { tool: 'tasks.list', args } };
    const { isOwner } = context.reader;
    if (given && isOwner) return givenAway(list) || 'I gave away nothing that is still open.';

    const words = search.trim();
    const whose = who?.trim() || (words ? 'all' : 'me');
    const heldBy = whose.toLowerCase() === 'all' ? undefined : readOwner(context, whose);
    if (heldBy === teamWord) throwBadRequest('Name me, a colleague, a person, "person" or "all".');
    if (!isOwner) {
      const ended = { completedSince: services.clock.now() - endedDays * dayMs };
      const which = given ? { givenBy: agent.id } : { heldBy: whose.toLowerCase() === 'me' ? agent.id : heldBy };
      return seenWork(list, { ...which, search: words, ...(done ? ended : { status: openStatuses }) });
    }
    if (done) return endedWork(list, heldBy, words) || 'Nothing ended in that time.';
    if (words) return foundWork(list, heldBy, words) || 'No open work fits these words.';
    if (whose.toLowerCase() !== 'me') return openWork(list, heldBy) || 'Nothing open there.';
    return skip ? otherWork(list) : myQuestsSection(services, context.reader, wording.zone, true);
  },
});

interface List {
  context: ToolContext;
  wording: TaskWords;
  call: ListCall;
}

/** What the reader sees of the tasks behind those that the agent has read. */
function tasksIn({ context: { services, reader }, call }: List, max: number, filter: TaskFilter) {
  const found = seenPart(
    (part) => services.tasks.repo.list({ ...filter, includeSteps: true, ...part }),
    (task) => reader.task(task),
    { skip: call.args.skip, limit: max + 1 },
  );
  return shownPart(call, found, max);
}

/** One line for each task: a quest's own line would tell of all that is in it. */
function seenWork(list: List, filter: TaskFilter): string {
  const wording = { ...list.wording, whoseWords: () => '' };
  const { items, rest } = tasksIn(list, maxOpen, filter);
  return (
    asLines([...items.map((task) => taskLine(task, wording)), rest]) || `Nothing there. ${list.context.reader.why}.`
  );
}

function givenAway({ context, wording, call }: List): string {
  const { services, agent, reader } = context;
  const ownQuests = new Set(ownQuestIds(services.db, agent.id));
  const given = seenPart(
    (part) => services.tasks.list({ givenBy: agent.id, includeSteps: true, ...part }),
    (task) => (ownQuests.has(rootTaskId(task)) ? undefined : reader.task(task)),
    { skip: call.args.skip, limit: maxOpen + 1 },
  );
  const { items, rest } = shownPart(call, given, maxOpen);
  return asLines([workLines(context, wording, items), rest]);
}

function foundWork({ context, wording, call }: List, heldBy: string | undefined, words: string): string {
  const { services, reader } = context;
  const { skip = 0 } = call.args;
  const isOthers = (work: OpenWork) => heldBy !== undefined && holderOf(work) !== heldBy;
  const excludes = (work: OpenWork) => isOthers(work) || !reader.seesTaskOf(work.id);
  const found = similarOpenWork(services, words, skip + maxFound + 1, excludes).slice(skip);
  const { items, rest } = shownPart(call, found, maxFound);
  const work = reader.tasks(items.flatMap(({ id }) => services.tasks.get(id) ?? []));
  return asLines([workLines(context, wording, work), rest]);
}

function endedWork(list: List, heldBy: string | undefined, search: string): string {
  const { wording } = list;
  const completedSince = list.context.services.clock.now() - endedDays * dayMs;
  const { items, rest } = tasksIn(list, maxEnded, { heldBy, search, completedSince });
  const lines = items.map((task) => {
    const line = joined(' – ', [taskLine(task, wording, false), brief(task.result?.summary ?? '', 160)]);
    return dotted([line, taskAgeText(task, wording)]);
  });
  return asLines([...lines, rest]);
}

function openWork({ context, wording, call }: List, heldBy: string | undefined): string {
  const { services, reader } = context;
  const found = seenPart(
    (part) => services.tasks.views(openRoots(services.db, heldBy, part)),
    (task) => reader.task(task),
    { skip: call.args.skip, limit: maxLines + 1 },
  );
  const tooMany = found.filter((task) => !isQuest(task))[maxOther];
  const { items, rest } = shownPart(call, found, tooMany ? found.indexOf(tooMany) : maxLines);
  const otherLines = items.filter((task) => !isQuest(task)).map((todo) => taskLine(todo, wording));
  return asLines([workLines(context, wording, items.filter(isQuest)), section('Other:', otherLines), rest]);
}

/** The agent's own to-dos behind those that "My quests" shows. */
function otherWork({ context, wording, call }: List): string {
  const { services, agent, reader } = context;
  const found = seenPart(
    ({ limit, skip }) => looseTodos(services.db, agent.id, limit, skip).first,
    (task) => reader.task(task),
    { skip: call.args.skip, limit: maxOther + 1 },
  );
  const { items, rest } = shownPart(call, found, maxOther);
  return asLines([...items.map((todo) => taskLine(todo, wording)), rest]) || 'Nothing more of mine.';
}

function workLines({ services }: ToolContext, wording: TaskWords, work: readonly Shown<TaskView>[]): string {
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

/** One quest or to-do whole: its card, where its quest stands, and the thread. */
function taskCardView({ services, agent, reader }: ToolContext, task: Shown<TaskView>): string {
  const zone = personZone(services);
  const wording = taskWords(services, agent.id, zone);
  const quest = task.parentId ? reader.task(services.tasks.get(task.parentId)) : undefined;
  const root = quest ?? task;
  const linesOf = (roomId: string) => {
    const found = reader.linesOfRoom(services.chats.messages(roomId, { limit: threadLength + 1 }));
    const { lines } = messageLines(lineContext(services, agent.id, reader), found.slice(-threadLength));
    const before = found.length > threadLength && found.at(-threadLength)?.seq;
    const who = services.chats.isMember(roomId, agent.id) ? '' : 'whoever is in it reads them with ';
    const older = `(There are older lines: ${who}chat.read {"chatId": "${roomId}", "beforeSeq": ${before}})`;
    return before ? [older, ...lines] : lines;
  };
  const thread = linesOf(root.id);
  const threadName = quest ? `Thread of its quest ${quest.id}` : 'Thread';
  const howToWrite = `(<chat to="${task.id}"> writes there)`;
  const note = nextReminder(services, root);
  const ended = task.steps.filter((step) => !isOpenTask(step)).map((step) => endedLine(step, wording));
  return asLines([
    taskCard(services, task, zone, isQuest(task) ? '## Quest' : '## To-do', wholeCard),
    quest ? 'Its quest now:' : 'Now:',
    ...taskFocusLines(services, task, reader, zone, { withAge: true }),
    `${capitalized(nextNoteText(note, wording))}${quest && note ? ` (on ${quest.id})` : ''}.`,
    section('Ended:', ended),
    section(`${threadName} ${howToWrite}:`, thread) || `${threadName}: nothing yet ${howToWrite}.`,
    quest && section('Earlier lines (its own thread before one log):', linesOf(task.id)),
  ]);
}

function endedLine(step: Task, wording: TaskWords): string {
  const end = `${step.status} ${wording.time(step.completedAt ?? step.updatedAt)}`;
  return `  - ${dotted([quoted(step.title, 100), step.id, wording.ownerOf(step), end])}`;
}
