import { humanId } from '../../../../common/ids.ts';
import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { useNow } from '../../controls/use-now.ts';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { agentLine } from '../../data/company-pcs.ts';
import { allAgentsById, authorName } from '../../data/organisation.ts';
import { attentionClock, humanTodos, taskRecords } from '../../data/tasks/task-store.ts';
import { taskChipStates, taskStateForPerson } from '../../tasks/chip/task-state-for-person.ts';
import { lineWait } from './line-wait.ts';

/** Why the person's last line waits, or else who is here. */
export function WaitLine({ chat }: { chat: Chat }) {
  // Some of it says in how many minutes.
  useNow(15 * secondMs);
  const note = lineWait(chat) ?? restingLine(chat);
  return note ? (
    <p class="ellipsis" title={note}>
      {note}
    </p>
  ) : null;
}

function restingLine(chat: Chat): string | undefined {
  const id = chatPartner(chat)?.memberId;
  if (chat.task) return taskSummary(chat.id);
  const agent = allAgentsById.value.get(id ?? '');
  if (agent) return agentLine(agent);
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  return countOf(others.length, others.every(({ kind }) => kind === 'agent') ? 'agent' : 'member');
}

/** Who has the task, and where it stands. */
function taskSummary(taskId: string): string {
  const task = taskRecords.get(taskId);
  if (!task) return 'Task';
  const state = taskStateForPerson(task, humanTodos.value, attentionClock.value);
  return presentTexts([task.assigneeKind !== 'team' && authorName(assigneeOf(task)), taskChipStates[state]]).join(
    ' · ',
  );
}
