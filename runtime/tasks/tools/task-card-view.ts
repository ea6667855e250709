import type { Task, TaskView } from '../../../common/records/task.ts';
import { isOpenTask, isQuest } from '../../../common/tasks/task-state.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { asLines, dotted, quoted, section } from '../../../common/text/wording.ts';
import { lineContext } from '../../org/agent-texts/lines/line-context.ts';
import { messageLines } from '../../org/agent-texts/lines/message-lines.ts';
import { nextNoteText, nextReminder } from '../../org/agent-texts/tasks/quest-line.ts';
import { taskCard, wholeCard } from '../../org/agent-texts/tasks/task-card.ts';
import { taskFocusLines } from '../../org/agent-texts/tasks/task-focus-lines.ts';
import { type TaskWords, taskWords } from '../../org/agent-texts/tasks/task-words.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';

const threadLength = 30;

/** One quest or to-do whole: its card, where its quest stands, and the thread. */
export function taskCardView({ services, agent, reader }: ToolContext, task: Shown<TaskView>): string {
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
