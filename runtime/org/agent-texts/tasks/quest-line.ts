import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { Shown } from '../../../turns/reader/turn-reader.ts';
import { lookUp } from '../look-up.ts';
import { questSteps } from './quest-steps.ts';
import { giverText, planProgress, type TaskWords, taskAgeText, waitingOnWords, whoseText } from './task-words.ts';

interface NextNote {
  at: number;
  ownerId: string;
}

/** The reminder that brings a quest or one of its steps back first. */
export function nextReminder(services: Services, { id, steps }: TaskView): NextNote | undefined {
  return [id, ...steps.map((step) => step.id)]
    .flatMap((taskId) => lookUp(services, () => services.scheduler.list({ taskId, active: true })) ?? [])
    .flatMap(({ kind, nextAt, ownerId }) =>
      kind === 'reminder' && nextAt !== undefined ? { at: nextAt, ownerId } : [],
    )
    .sort((a, b) => a.at - b.at)[0];
}

/** A quest in one line: whose it is, who has open steps, and when it comes back. */
export function questLine(
  quest: Shown<TaskView>,
  wording: TaskWords,
  note: NextNote | undefined,
  withAge: boolean,
): string {
  const { person, mine, others } = questSteps(quest, wording.agentId);
  return `- ${dotted([
    brief(quest.title, 100),
    quest.id,
    planProgress(quest),
    whoseText(quest, wording) || giverText(quest, wording),
    person.length > 0 && personPart(person, wording),
    mine.length > 0 && myPart(mine, wording),
    Array.from(others, ([owner, steps]) => `${wording.nameOf(owner)} ${steps.length}`).join(', '),
    !quest.steps.some(isOpenTask) && 'no open to-dos',
    nextNoteText(note, wording),
    withAge && taskAgeText(quest, wording),
  ])}`;
}

function personPart(steps: Task[], wording: TaskWords): string {
  const planned = ({ at }: Task) => at ?? Number.MAX_SAFE_INTEGER;
  const open = steps.filter(isOpenTask).sort((a, b) => planned(a) - planned(b) || a.createdAt - b.createdAt);
  const [next] = open;
  if (!next) return `person: all ${steps.length} done`;
  return `person: ${open.length} open (next: ${joined(', ', [brief(next.title, 60), wording.slot(next)])})`;
}

function myPart(steps: Task[], wording: TaskWords): string {
  const since = ({ waitingOn, createdAt }: Task) => waitingOn?.since ?? createdAt;
  const waiting = steps.filter(({ status }) => status === 'waiting').sort((a, b) => since(a) - since(b));
  const [longest] = waiting;
  if (!longest) return `me: ${steps.length}`;
  const count = waiting.length === 1 ? '1 waits' : `${waiting.length} wait`;
  return `me: ${steps.length} (${count}, on ${waitingOnWords(longest, wording)} since ${wording.day(since(longest))})`;
}

export function nextNoteText(note: NextNote | undefined, wording: TaskWords): string {
  if (!note) return 'no next note';
  const whose = note.ownerId === wording.agentId ? '' : ` (${wording.nameOf(note.ownerId)}'s)`;
  return `next note ${wording.time(note.at)}${whose}`;
}
