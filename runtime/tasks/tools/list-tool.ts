import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { holderOf, isOpenTask, isQuest, openStatuses, rootTaskId, teamWord } from '../../../common/tasks/task-state.ts';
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
import { findTask } from './find-task.ts';
import { isMe, readOwner } from './read-arguments.ts';

const threadLength = 30;
const endedDays = 14;
const maxEnded = 50;
const maxFound = 10;
const maxOpen = 500;
const maxLines = 100;
const maxOther = 30;

const fields = {
  id: is.text().maybe().about('One quest or to-do, whole.'),
  who: is.text().maybe().about('"me" (default), a colleague or a person by name or id, "person", or "all".'),
  search: is.text(2000).maybe().about('Words, a line or a title, whose open work I want to find.'),
  done: is.boolean.maybe().about(`What ended in the last ${endedDays} days.`),
  given: is.boolean.maybe().about('What I gave away that is still open; with done, what of it ended.'),
  ...skipField,
};

export const listTasksTool = defineTool({
  name: 'tasks.list',
  description:
    'Shows the work as it stands: my quests one line each, or one quest or to-do whole. With an id I see every to-do in it, for me, my colleagues and the person, with who, when and since when, and its thread. What I gave away is no longer mine: given shows it, with who has it and how it stands.',
  direct: ['always'],
  fields,
  beside: { id: { not: ['skip'], why: 'it shows that one task' } },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ id, given }) =>
    reversibleEffect(id ? `Read ${id}` : given ? 'List what I gave away' : 'List the work', id),
  run(args, context) {
    const { id, skip, ...wishes } = args;
    // It holds all that the other wishes could pick out of it.
    if (id?.trim()) return taskCardView(context, findTask(context, id));
    const { services, agent, reader } = context;
    const wording = taskWords(services, agent.id, personZone(services));
    const list = { context, wording, call: { tool: 'tasks.list', args } };
    const wanted = readWanted(context, wishes);
    const { heldBy, search, givenBy, completedSince, ...others } = wanted;
    // Each way to list takes all that is wanted, or comes after those that see to what it doesn't take.
    others satisfies NothingElse;
    if (!reader.isOwner) return seenWork(list, wanted);
    if (completedSince !== undefined) return endedWork(list, wanted) || 'Nothing ended in that time.';
    if (givenBy) {
      const none =
        heldBy || search ? 'No such work that I gave away is still open.' : 'I gave away nothing that is still open.';
      return givenAway(list, wanted) || none;
    }
    if (search) return foundWork(list, heldBy, search) || 'No open work fits these words.';
    if (heldBy !== agent.id) return openWork(list, heldBy) || 'Nothing open there.';
    return skip ? otherWork(list) : myQuestsSection(services, reader, wording.zone, true);
  },
});

/** What a list is to hold. Without `completedSince` it holds open work. */
type Wanted = Pick<TaskFilter, 'heldBy' | 'search' | 'givenBy' | 'completedSince'>;

function readWanted(
  context: ToolContext,
  wishes: Pick<ReadOf<typeof fields>, 'who' | 'search' | 'done' | 'given'>,
): Wanted {
  const { who = '', search = '', done, given, ...others } = wishes;
  others satisfies NothingElse;
  const [words, whose] = [search.trim(), who.trim().toLowerCase()];
  // What the agent gave away is not with it, so "me" says nothing more there.
  const isForAll =
    ['all', 'everyone', 'everybody'].includes(whose) || (given ? isMe(whose) : words !== '' && whose === '');
  const heldBy = isForAll ? undefined : readOwner(context, who);
  if (heldBy === teamWord) throwBadRequest('Name me, a colleague, a person, "person" or "all".');
  return dropUndefined({
    heldBy,
    search: words || undefined,
    givenBy: given ? context.agent.id : undefined,
    completedSince: done ? context.services.clock.now() - endedDays * dayMs : undefined,
  });
}

interface List {
  context: ToolContext;
  wording: TaskWords;
  call: ListCall;
}

/** What the reader sees of the tasks behind those that the agent has read. */
function tasksIn(
  { context: { services, reader }, call }: List,
  max: number,
  wanted: Wanted,
  hides?: (task: Task) => boolean,
) {
  const status = wanted.completedSince === undefined ? openStatuses : undefined;
  const found = seenPart(
    (part) => services.tasks.list({ ...wanted, status, includeSteps: true, ...part }),
    (task) => (hides?.(task) ? undefined : reader.task(task)),
    { skip: call.args.skip, limit: max + 1 },
  );
  return shownPart(call, found, max);
}

/** One line for each task: a quest's own line would tell of all that is in it. */
function seenWork(list: List, wanted: Wanted): string {
  const wording = { ...list.wording, whoseWords: () => '' };
  const { items, rest } = tasksIn(list, maxOpen, wanted);
  return (
    asLines([...items.map((task) => taskLine(task, wording)), rest]) || `Nothing there. ${list.context.reader.why}.`
  );
}

/** Without what is in the agent's own quests, which show it. */
function givenAway(list: List, wanted: Wanted): string {
  const { context, wording } = list;
  const ownQuests = new Set(ownQuestIds(context.services.db, context.agent.id));
  const { items, rest } = tasksIn(list, maxOpen, wanted, (task) => ownQuests.has(rootTaskId(task)));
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

function endedWork(list: List, wanted: Wanted): string {
  const { wording } = list;
  const { items, rest } = tasksIn(list, maxEnded, wanted);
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
    taskCard(services, task, wording, isQuest(task) ? '## Quest' : '## To-do', wholeCard),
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
