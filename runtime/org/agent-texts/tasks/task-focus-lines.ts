import { textWithoutBlocks } from '../../../../common/blocks/message/message-blocks.ts';
import { isHumanId } from '../../../../common/ids.ts';
import { isWords, type Message } from '../../../../common/records/message.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask, isQuest } from '../../../../common/tasks/task-state.ts';
import { brief, countOf, oneLine } from '../../../../common/text/cut-text.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { dotted, quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { Shown, TurnReader } from '../../../turns/reader/turn-reader.ts';
import { isClosingLine } from '../../delivery/closing-line.ts';
import { lookUp } from '../look-up.ts';
import { isNewsFor, readSeqOf } from '../unread.ts';
import { questSteps } from './quest-steps.ts';
import { planProgress, type TaskWords, taskAgeText, taskWords, todoStatus, whoseText } from './task-words.ts';

/** Of a task's thread: how many lines are looked through and shown, and how much of each. */
const [linesRead, maxLines] = [50, 8];
const [maxChars, maxClosingChars] = [300, 2000];

interface FocusOptions {
  withAge?: boolean;
  /** The turn reads this chat anyway, line by line. */
  currentChatId?: string;
}

/**
 * Where the work stands that a task belongs to: its quest, or the to-do alone. A turn about the task leaves alone what others
 * have put into the quest.
 */
export function taskFocusLines(
  services: Services,
  task: Shown<TaskView>,
  reader: TurnReader,
  zone: string,
  { withAge = false, currentChatId }: FocusOptions = {},
): string[] {
  const wording = taskWords(services, reader.agentId, zone);
  const quest = isQuest(task) ? task : task.parentId && reader.task(services.tasks.get(task.parentId));
  const focus = quest || task;
  const head = dotted([brief(focus.title, 120), focus.id, whoseText(focus, wording)]);
  const state = quest
    ? [
        ...questState(head, quest, wording, (step) =>
          stepLine(step, wording, withAge, isOpenTask(step) ? wording.whoseWords(step, task) : ''),
        ),
        ...(quest.id === task.id ? [] : behindQuest(quest)),
      ]
    : [dotted([head, todoStatus(task, wording), planProgress(task)])];
  if (focus.id === currentChatId) return state;
  const thread = threadLines(services, [focus, ...focus.steps.filter(isOpenTask)], reader, wording);
  return [...state, `Thread since my last line:${thread.length === 0 ? ' nothing new.' : ''}`, ...thread];
}

function questState(
  head: string,
  quest: Shown<TaskView>,
  wording: TaskWords,
  lineOf: (step: Task) => string,
): string[] {
  const { person, mine, others } = questSteps(quest, wording.agentId);
  const stepLines = (steps: Task[]) => steps.map(lineOf);
  const personOpen = person.filter(isOpenTask);
  const criterion = withoutEnd(oneLine(quest.doneWhen ?? ''), /\./) || 'not set yet';
  return [
    `${head} – done when ${criterion}.`,
    `Person: ${personOpen.length} open${doneText(person, wording)}`,
    ...stepLines(personOpen),
    mine.length > 0 ? 'Me:' : 'Me: –',
    ...stepLines(mine),
    ...[...others].flatMap(([owner, steps]) => [
      `${wording.nameOf(owner)}${isHumanId(owner) ? ' (person)' : ''}:`,
      ...stepLines(steps),
    ]),
  ];
}

/** A to-do's own card has none of it, and may mean "the receipts" that lie there. */
function behindQuest({ id, notes, files = [] }: Shown<TaskView>): string[] {
  const what = listText(presentTexts([notes.trim() && 'notes', files.length > 0 && countOf(files.length, 'file')]));
  return what ? [`It has ${what}: tasks.list {"id":"${id}"}`] : [];
}

function doneText(steps: Task[], wording: TaskWords): string {
  const endOf = ({ completedAt, updatedAt }: Task) => completedAt ?? updatedAt;
  const done = steps.filter(({ status }) => status === 'done').sort((a, b) => endOf(a) - endOf(b));
  const last = done.at(-1);
  return last ? `, ${done.length} done (last: ${quoted(last.title, 60)}, ${wording.time(endOf(last))})` : '';
}

function stepLine(step: Task, wording: TaskWords, withAge: boolean, whose: string): string {
  const age = withAge && taskAgeText(step, wording);
  return `  - ${dotted([quoted(step.title, 100), step.id, todoStatus(step, wording), whose, age, planProgress(step)])}`;
}

/** What others wrote in these tasks' rooms since the agent last read or wrote there. */
function threadLines(
  services: Services,
  tasks: readonly Pick<Task, 'id' | 'title'>[],
  reader: TurnReader,
  wording: TaskWords,
): string[] {
  const lines = tasks
    .flatMap((room) =>
      (lookUp(services, () => newsIn(services, room.id, reader)) ?? []).map((line) => ({ line, room })),
    )
    .sort((a, b) => a.line.createdAt - b.line.createdAt)
    .map(({ line, room }) => {
      const { id, title } = tasks.find((task) => task.id === line.taskId) ?? room;
      const length = isClosingLine(services, line) ? maxClosingChars : maxChars;
      const words = brief(textWithoutBlocks(line.body) || line.body, length);
      const said = `${wording.nameOf(line.authorId)} on ${quoted(title, 60)} (${id}): ${words}`;
      return `  - ${wording.time(line.createdAt)} · ${said}`;
    });
  return lines.length > maxLines ? [`  (+${lines.length - maxLines} earlier)`, ...lines.slice(-maxLines)] : lines;
}

function newsIn(services: Services, roomId: string, reader: TurnReader): Shown<Message>[] {
  const { agentId } = reader;
  const lines = reader.linesOfRoom(services.chats.messages(roomId, { limit: linesRead }));
  // A change of a task is noted there in the agent's name, and says nothing of what it has read.
  const ownLast = lines.findLast((line) => line.authorId === agentId && isWords(line))?.seq ?? 0;
  const seen = Math.max(ownLast, readSeqOf(services, agentId, roomId));
  // The turn that finished a task may still be writing when whoever gave it reads of that.
  const isNews = (line: Message) =>
    isNewsFor(agentId, line) ||
    (line.state === 'streaming' && line.authorId !== agentId && isClosingLine(services, line));
  return lines.filter((line) => line.seq > seen && isNews(line));
}
