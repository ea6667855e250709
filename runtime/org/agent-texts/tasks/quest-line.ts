import type { Task, TaskView } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { lookUp } from '../look-up.ts';
import { questSteps } from './quest-steps.ts';
import type { TaskReader } from './task-reader.ts';
import { giverText, planProgress, taskAgeText, waitingOnWords, whoseText } from './task-words.ts';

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
export function questLine(quest: TaskView, reader: TaskReader, note: NextNote | undefined, withAge: boolean): string {
  const { person, mine, others } = questSteps(quest, reader.agentId);
  return `- ${dotted([
    brief(quest.title, 100),
    quest.id,
    planProgress(quest),
    whoseText(quest, reader) || giverText(quest, reader),
    person.length > 0 && personPart(person, reader),
    mine.length > 0 && myPart(mine, reader),
    Array.from(others, ([owner, steps]) => `${reader.nameOf(owner)} ${steps.length}`).join(', '),
    !quest.steps.some(isOpenTask) && 'no open to-dos',
    nextNoteText(note, reader),
    withAge && taskAgeText(quest, reader),
  ])}`;
}

function personPart(steps: Task[], reader: TaskReader): string {
  const planned = ({ at }: Task) => at ?? Number.MAX_SAFE_INTEGER;
  const open = steps.filter(isOpenTask).sort((a, b) => planned(a) - planned(b) || a.createdAt - b.createdAt);
  const [next] = open;
  if (!next) return `person: all ${steps.length} done`;
  return `person: ${open.length} open (next: ${joined(', ', [brief(next.title, 60), reader.slot(next)])})`;
}

function myPart(steps: Task[], reader: TaskReader): string {
  const since = ({ waitingOn, createdAt }: Task) => waitingOn?.since ?? createdAt;
  const waiting = steps.filter(({ status }) => status === 'waiting').sort((a, b) => since(a) - since(b));
  const [longest] = waiting;
  if (!longest) return `me: ${steps.length}`;
  const count = waiting.length === 1 ? '1 waits' : `${waiting.length} wait`;
  return `me: ${steps.length} (${count}, on ${waitingOnWords(longest, reader)} since ${reader.day(since(longest))})`;
}

export function nextNoteText(note: NextNote | undefined, reader: TaskReader): string {
  if (!note) return 'no next note';
  const whose = note.ownerId === reader.agentId ? '' : ` (${reader.nameOf(note.ownerId)}'s)`;
  return `next note ${reader.time(note.at)}${whose}`;
}
