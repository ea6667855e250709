import { isHumanId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask, isQuest } from '../../../../common/tasks/task-state.ts';
import { brief, oneLine } from '../../../../common/text/cut-text.ts';
import { dotted, quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { Shown, TurnReader } from '../../../turns/reader/turn-reader.ts';
import { questSteps } from './quest-steps.ts';
import { planProgress, type TaskWords, taskAgeText, taskWords, todoStatus, whoseText } from './task-words.ts';
import { threadLines } from './thread-lines.ts';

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
    ? questState(head, quest, wording, (step) =>
        stepLine(step, wording, withAge, isOpenTask(step) ? wording.whoseWords(step, task) : ''),
      )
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
  const criterion = oneLine(quest.doneWhen ?? '').replace(/\.+$/, '') || 'not set yet';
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
