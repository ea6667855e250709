import { humanId } from '../../../../common/ids.ts';
import { pauseText, waitText } from '../../../../common/org/line-waits.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { useNow } from '../../controls/use-now.ts';
import { awaitsResume } from '../../data/agent-status.ts';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import { type Chat, chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { agentLine } from '../../data/company-pcs.ts';
import { isOwnLine, type Line } from '../../data/lines/line.ts';
import { shownLines } from '../../data/lines/lines-store.ts';
import { activeAgentsById, allAgentsById, authorName, mainRunOf, openWorkOf } from '../../data/organisation.ts';
import { pcAway } from '../../data/pc-away.ts';
import { attentionMoment, humanTodos, taskRecords } from '../../data/tasks/task-store.ts';
import { taskChipStates, taskStateForPerson } from '../../tasks/chip/task-state-for-person.ts';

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
  const isThere = (memberId: string) => allAgentsById.value.get(memberId)?.archivedAt === undefined;
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId && isThere(memberId));
  return countOf(others.length, others.every(({ kind }) => kind === 'agent') ? 'agent' : 'member');
}

/** Who has the task, and where it stands. */
function taskSummary(taskId: string): string {
  const task = taskRecords.get(taskId);
  if (!task) return 'Task';
  const state = taskStateForPerson(task, humanTodos.value, attentionMoment.value);
  return presentTexts([task.assigneeKind !== 'team' && authorName(assigneeOf(task)), taskChipStates[state]]).join(
    ' · ',
  );
}

/** Why the person's last line has no answer yet. In a group it names the agent that they have named. */
function lineWait(chat: Chat): string | undefined {
  const isAlone = chatPartner(chat) !== undefined;
  const lines = shownLines(chat.id);
  const at = lines.findLastIndex(isOwnLine);
  const line = lines[at];
  if (!line) return undefined;
  for (const agentId of awaitedAgents(chat, lines.slice(at), isAlone)) {
    const text = agentWait(agentId, line);
    if (text) return isAlone ? text : `${authorName(agentId)} · ${text}`;
  }
  return undefined;
}

/** Of the first line, by those who have said nothing since. */
function awaitedAgents(chat: Chat, [line, ...since]: readonly Line[], isAlone: boolean): string[] {
  if (!line) return [];
  const hasSpoken = (id: string) =>
    since.some(({ authorId, state }) => authorId === id && !(state === 'streaming' && pcAway(id)));
  return activeMembers(chat)
    .filter(({ kind, memberId, readSeq }) => kind === 'agent' && readSeq < line.seq && !hasSpoken(memberId))
    .map(({ memberId }) => memberId)
    .filter((id) => isAlone || line.mentions.includes(id));
}

function agentWait(agentId: string, { conversationId, createdAt }: Line): string | undefined {
  const agent = activeAgentsById.value.get(agentId);
  const paused = agent && pauseText(agent);
  if (paused) return paused;
  if (awaitsResume()) return waitText('stopped');
  const away = pcAway(agentId);
  if (away) return waitText('pcAway', away);
  const run = mainRunOf(agentId);
  if (run) {
    const hasLine = (run.heard?.[conversationId] ?? 0) >= createdAt;
    return waitText(hasLine ? 'heard' : 'elsewhere', { name: workName(run) });
  }
  const held = openWorkOf(agentId)?.held;
  return held && waitText(held.cause, held);
}

function workName({ taskId = '', conversationId = '' }: LiveActivity): string {
  const title = taskRecords.get(taskId)?.title;
  if (title) return `“${title}”`;
  const chat = chatsById.get(conversationId);
  if (!chat) return 'other work';
  return chatPartner(chat) ? 'another chat' : `“${chatTitle(chat)}”`;
}
