import { blockWarnings } from '../../../common/blocks/normalize/normalize-block.ts';
import { isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { asObject, type JsonObject, trimmed } from '../../../common/json.ts';
import type { Changeable } from '../../../common/methods/task-fields.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { rootTaskId, teamWord } from '../../../common/tasks/task-state.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { nameKey } from '../../../common/text/name-text.ts';
import { dotted, quoted } from '../../../common/text/wording.ts';
import { lookUp } from '../../org/agent-texts/look-up.ts';
import { taskWords } from '../../org/agent-texts/tasks/task-words.ts';
import { quoteIntoTaskRoom } from '../../org/task-rooms/room-note.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { contextChatId, currentToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import type { ToolCallResult } from '../../tools/tool-result.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { leaderBehind } from '../../visibility/companys-leader.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { postAskLine } from '../asks/post-ask-line.ts';
import { plainValues } from '../plain-fields.ts';
import { checkTodoWidget } from '../schedules/timer-todos.ts';
import { possibleDuplicate } from '../similar/possible-duplicate.ts';
import type { NewTask } from '../work/changes/create-task.ts';
import { findTask, questTarget } from './find-task.ts';
import { checklistFrom, handOverPoints } from './hand-over-points.ts';
import { openTodosBeside, personTimeCheck, withTheirWords } from './person-time-check.ts';
import { checkDoneWhen, readOwner, readTime, readWait, refuseDayLength, refuseQuestTime } from './read-arguments.ts';
import { askedPerson, readAsk } from './read-ask.ts';
import { type AddArgs, addFields } from './task-arguments.ts';
import { reachOfNew } from './task-reach.ts';
import { taskResult } from './task-result.ts';

const linesRead = 200;

export const addTaskTool = defineTool({
  name: 'tasks.add',
  description:
    'Puts a to-do into a quest, for me, a colleague or the person, with a time when it has one. A goal with several steps gets its own quest (quest: "new"). What the person does stays theirs, and I hand them only what I could not do myself. An ask answered with questions is unfinished: its to-do waits on the person.',
  direct: ['always'],
  fields: addFields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: ({ ask }) =>
    ask && 'I am a guest here, where no answer reaches me: I ask in my own company. A to-do without ask is fine.',
  refusedNow(context, args) {
    if (!args.again?.trim()) readNew(context, args);
    return undefined;
  },
  reaches: reachOfNew,
  describe({ title, again, quest, for: owner }, context) {
    const verb = again ? 'Run again' : quest === 'new' ? 'Start quest' : 'Add to-do';
    return reversibleEffect(`${verb} ${quoted(title, 80)}${owner ? ` for ${owner}` : ''}`, contextChatId(context));
  },
  async run(args, context) {
    if (!args.again?.trim()) return addTask(context, args);
    const old = findTask(context, args.again);
    const task = await context.services.tasks.runAgain(old.id, context.agent.id, { title: args.title });
    return taskResult(context, task.id, { again: old.id });
  },
});

async function addTask(context: ToolContext, args: AddArgs): Promise<JsonObject | ToolCallResult> {
  const { services, agent } = context;
  const { plan, effort } = args;
  const found = readNew(context, args);
  if ('same' in found) return taskResult(context, found.same, { already: true });
  const { owner, followUp, input, timeFrom } = found;
  const { askingLine, asker } = whoAsked(context);
  const route = effort && { effort };
  const task = await services.tasks.createTo({ ...input, assignedBy: asker }, owner, { route });
  if (owner === teamWord) await services.tasks.placed(task.id, route, agent.id);
  if (askingLine && !standsInRoom(services, askingLine, rootTaskId(task)))
    quoteIntoTaskRoom(services, task.id, askingLine);
  const result = taskResult(context, task.id, {
    room: input.widget && postAskLine(services, task.id, agent.id, context.runId)?.conversationId,
    ask: input.widget && blockWarnings(input.widget),
    followUp,
    notHandedOver: await handOverPoints(context, task.id, plan),
    similar: similarLine(context, task.id),
  });
  return withTheirWords(result, timeFrom);
}

interface ReadTask {
  input: NewTask & Record<Changeable, unknown>;
  owner: string;
  followUp?: string;
  /** The person's lines from which the agent alone read the time. */
  timeFrom: Shown<Message>[];
}

/** Everything that can be refused before the first write, or the same to-do, which stands there already. */
function readNew(context: ToolContext, args: AddArgs): ReadTask | { same: string } {
  const { services, agent } = context;
  const { minutes, doneWhen, waiting, until, plan } = args;
  const title = args.title.trim();
  const isNewQuest = args.quest?.trim() === 'new';
  if (isNewQuest && (args.at?.trim() || minutes !== undefined)) refuseQuestTime();
  const time = readTime(context, 'at', args.at);
  if (until?.trim() && waiting === undefined) throwBadRequest('until needs a waiting line.');
  const wait = waiting === undefined ? undefined : readWait(context, waiting, until);
  const written = args.notes?.trim() ?? '';
  const { widget, notes } = args.ask ? readAsk(args.ask, title, written) : { widget: undefined, notes: written };
  const owner = widget && !args.for?.trim() ? askedPerson(context, widget) : readOwner(context, args.for);
  if (widget && !isHumanId(owner))
    throwBadRequest(
      'An ask is how a person answers: for names a person. A colleague gets the question as a to-do without ask.',
    );
  const questId = isNewQuest ? undefined : questTarget(context, args.quest);

  const beside = isHumanId(owner) && !isNewQuest ? openTodosBeside(services, owner, questId) : [];
  const same = sameTodo(context, { title, notes, widget, at: time?.at }, beside);
  if (same) return { same: same.id };

  const timeFrom = time ? personTimeCheck(context, { owner, at: time.at, questId }) : [];
  if (time?.dayOnly && minutes !== undefined) refuseDayLength();
  checkDoneWhen(context, owner, doneWhen);
  const dependsOn = args.after?.map((id) => findTask(context, id).id);

  const input: NewTask & Record<Changeable, unknown> = {
    conversationId: currentToolChat(context),
    origin: context.origin,
    kind: isNewQuest ? 'quest' : 'todo',
    title,
    notes,
    doneWhen: doneWhen?.trim() || undefined,
    parentId: questId,
    dependsOn,
    widget,
    waitingOn: wait?.waitingOn,
    checklist: plan && checklistFrom(plan),
    at: time?.at,
    minutes,
    createdBy: agent.id,
    ...plainValues(context, args),
  };
  return { input, owner, followUp: wait?.followUp, timeFrom };
}

/**
 * The open to-do that the agent adds once more. Another time makes another to-do, and so does another title; where neither
 * says which is meant, the agent has to.
 */
function sameTodo(
  { services, agent }: ToolContext,
  { title, notes, widget, at }: Pick<Task, 'title' | 'notes' | 'widget' | 'at'>,
  beside: readonly Task[],
): Task | undefined {
  const alike = beside
    .filter((todo) => todo.createdBy === agent.id && todo.widget?.type === widget?.type)
    .filter((todo) => nameKey(todo.title) === nameKey(title))
    .filter((todo) => todo.at === undefined || at === undefined || todo.at === at);
  const zone = personZone(services);
  const says = (ask: JsonObject = {}) => JSON.stringify([ask.why, ask.options, ask.fields]);
  const asked = says(widget && checkTodoWidget(widget, services.clock.now(), agent.id, zone).widget);
  const same = alike.find(
    (todo) => (at === undefined || todo.at === at) && (!notes || todo.notes === notes) && says(todo.widget) === asked,
  );
  const [other] = alike;
  if (same || !other) return same;
  const { slot } = taskWords(services, agent.id, zone);
  const stands = dotted([other.id, slot(other), brief(other.notes ?? '', 200)]);
  return throwBadRequest(
    `${quoted(other.title, 80)} stands on their list already (${stands}). If I mean that one, I change it with tasks.update. If this is another, its title says which, as in "Call Peter Meyer".`,
  );
}

/** The person's last line in the turn's chat. In a task's room, their request may stand as a quote only. */
function whoAsked(context: ToolContext): { askingLine?: Message; asker?: string } {
  const { services, agent, runId } = context;
  const chatId = currentToolChat(context);
  const lines = chatId ? services.chats.messages(chatId, { limit: linesRead }) : [];
  // Whoever stands behind all that the agent does need not have said anything.
  const leader = leaderBehind(services, agent.id);
  const people = colleaguesBehind(services, runId).filter((id) => !leader.includes(id));
  // Others may have spoken since.
  const isAsker = (id: string) => (people.length > 0 ? people : [humanId, ...leader]).includes(id);
  const askingLine = lines.findLast((line) => isPersonTextLine(line) && isAsker(line.authorId));
  if (askingLine) return { askingLine, asker: people[0] ?? askingLine.authorId };
  const quotes = lines.map(({ meta }) => asObject(meta.status?.details?.quote)?.authorId);
  return { asker: people[0] ?? quotes.map(trimmed).findLast((id) => isHumanId(id) && isAsker(id)) };
}

/** The to-dos of a quest share its room, where one request is quoted once. */
function standsInRoom({ chats }: Services, line: Message, roomId: string): boolean {
  const quotesIt = ({ meta }: Message) => asObject(meta.status?.details?.quote)?.messageId === line.id;
  return line.conversationId === roomId || chats.messages(roomId, { limit: linesRead }).some(quotesIt);
}

function similarLine({ services, reader }: ToolContext, taskId: string): string | undefined {
  const find = () => possibleDuplicate(services, services.tasks.require(taskId), (id) => reader.seesTaskOf(id));
  const similar = lookUp(services, find);
  if (!similar) return undefined;
  const owner = similar.assigneeId ? memberDisplayName(services, similar.assigneeId) : 'unassigned';
  return `Similar open: ${similar.id} ‘${brief(similar.title, 120)}’ (${owner}). Consider adding a checklist point there if it is the same work.`;
}
