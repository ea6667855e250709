import { isHumanId, systemId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus, rootTaskId } from '../../../common/tasks/task-state.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { resultText } from '../work/announcements/result-text.ts';
import { quotedTitle, titleAndId } from '../work/texts.ts';
import { type WorkWake, wakeOrNotify } from '../work/wake-or-notify.ts';
import { blockKeyOf } from './block-todo.ts';
import { askerOf, waitingForAnswer, wordsOfAnswer, workOfAsk } from './post-answer.ts';

/** A to-do as it was answered, and who takes that back. */
export interface AnswerBack {
  before: Task;
  by: string;
}

/** An answer that somebody has written anew. */
export interface Reworded extends AnswerBack {
  /** What it says now. */
  now: string;
}

/** Whoever was woken with the answer and works here may go by it already, or be about to. */
export function tellAnswerBack(services: Services, back: AnswerBack | Reworded): void {
  const { before, by } = back;
  const message = before.messageId ? services.chats.message(before.messageId) : undefined;
  for (const agentId of waitingForAnswer(services, { message, task: before }))
    if (isLiveAgentId(services, agentId) && agentId !== by && !services.pcs.agentElsewhere(agentId))
      tellOne(services, back, agentId, message);
}

function tellOne(services: Services, back: AnswerBack | Reworded, agentId: string, message: Message | undefined): void {
  const { chats, tasks, turns, wakes, db } = services;
  const { before, by } = back;
  const now = 'now' in back ? back.now : undefined;
  const line = lineOfAnswer(services, before);
  const chatId = message?.conversationId ?? before.conversationId ?? '';
  // Whoever had read it there heard that it was deleted.
  if (!line && before.result?.said && chats.isMember(chatId, agentId)) return;
  const isThere = line !== undefined && chats.isMember(line.conversationId, agentId);
  const whose = agentId === askerOf({ message, task: before }) ? 'my' : 'the';
  const what = `the answer to ${whose} question ${quotedTitle(before, 120)}`;
  const done =
    now === undefined
      ? `took back ${what}: it is open again. I do nothing more that rests on that answer, and say what I did by it already.`
      : `changed ${what}. I go by the new one, and put right what I did by the former, or say what I can't.`;
  const note = `${capitalized(memberDisplayName(services, by))} ${done}`;
  const wordedNote = now === undefined ? note : `${note} It says now:\n${now}`;
  const answer = { task: before, message, by: line?.authorId ?? by };
  // It may have been answered anew, or taken back, before the turn had read this.
  const wake = () =>
    isClosedStatus(tasks.repo.get(before.id)?.status) === (now !== undefined) &&
    wakes.wake({
      agentId,
      reason: 'answer',
      taskId: workOfAsk(services, answer, agentId),
      // In the chat, a new turn reads what the line says.
      note: isThere ? note : wordedNote,
      wokenBy: wordsOfAnswer(services, answer),
      ...(isThere && { conversationId: line.conversationId, coalesceKey: chatCoalesceKey(line.conversationId) }),
    });

  const atWork = turns.activity().filter((turn) => turn.agentId === agentId);
  const knowing = atWork.filter(({ runId, conversationId }) =>
    isThere ? turns.hasLine(runId, line) : conversationId === before.conversationId,
  );
  if (knowing.length > 0) {
    db.afterCommit(() => {
      for (const { runId } of knowing) turns.tellFirst(runId, wordedNote, wake);
    });
    return;
  }
  // Words in the chat are read there as they are now.
  const isUnheard = isThere
    ? (line.kind === 'answer' || now !== undefined) && unreadTest(services, agentId, line.conversationId)(line)
    : wakes.cancelKey(agentId, answerKey(before)) && now === undefined;
  // A to-do that repeats comes again anyway.
  if (!isUnheard && isClosedStatus(before.status)) wake();
}

/** Agents whose work had waited for an answer have begun it by what that said. */
export function tellReleased(services: Services, { before, by }: Reworded): void {
  const { tasks, turns, chats, db } = services;
  const todo = tasks.require(before.id);
  const message = before.messageId ? chats.message(before.messageId) : undefined;
  const told = waitingForAnswer(services, { message, task: before });
  for (const taskId of tasks.repo.releasedBy(todo.id)) {
    const work = tasks.require(taskId);
    const agentId = agentOwnerOf(work);
    if (!agentId || told.includes(agentId)) continue;
    const what = `the answer to the question ${quotedTitle(todo, 120)}, for which ${titleAndId(work, 80)} had waited`;
    const note = `${capitalized(memberDisplayName(services, by))} changed ${what}. It says now: ${resultText(services, todo, 400)}\nI go by that, and put right what I did by the former one, or say what I can't.`;
    const news: WorkWake = { reason: 'task', taskId, note, wokenBy: wordsOfTasks(todo, work) };
    const wake = () => !isClosedStatus(tasks.repo.get(taskId)?.status) && wakeOrNotify(services, agentId, news);
    const atWork = turns.activity().filter((turn) => turn.agentId === agentId && turn.taskId === taskId);
    if (atWork.length === 0) wake();
    db.afterCommit(() => {
      for (const { runId } of atWork) turns.tellFirst(runId, note, wake);
    });
  }
}

/** The line that the answer made goes with it. What a person wrote into the chat by themselves stays. */
export function removeAnswerLine(services: Services, { before, by }: AnswerBack): void {
  const line = lineOfAnswer(services, before);
  if (line?.kind !== 'answer') return;
  services.chats.removeMessage(line.id, isHumanId(by) ? by : systemId);
}

function answerKey(task: Task): string {
  return `answer:${blockKeyOf(task.widget, task.id)}`;
}

function lineOfAnswer({ chats }: Services, task: Task): Message | undefined {
  const { said } = task.result ?? {};
  if (said) return chats.message(said);
  return chats.messageStore.lastAnswerOf(task.id, [task.conversationId ?? [], rootTaskId(task)].flat());
}
