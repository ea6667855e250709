import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { setFields } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task, TaskResult } from '../../../common/records/task.ts';
import { changeToUndo } from '../../../common/tasks/changes.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { unreadTest } from '../../org/agent-texts/unread.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { seeToReached, seeToReachedHere } from '../../org/taken-back/what-goes-back.ts';
import type { Services } from '../../services.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { waitingForAnswer } from './post-answer.ts';

const noWords = 'Answered';

/**
 * The words that answered a question have become those of `line`: its to-do has them, too. `isNews`: they say something else,
 * so that whoever went by the former ones hears of it.
 */
export function rewordAnswer(services: Services, line: Message, isNews: boolean): void {
  const { db, tasks } = services;
  const before = new TasksRepo(db).answeredIn(line.id);
  // What is the company's has its answer from there.
  if (!before || tasks.get(before.id)?.ofCompany) return;
  const text = line.body.trim();
  const words = { summary: summaryLine(text) || noWords, answer: { text } };
  tasks.emit(tasks.mutate(before.id, (task) => setWords(task, line.id, words)));
  if (isNews) seeToReached(services, 'words', { before, by: line.authorId, now: text });
}

/** The same for words that were changed on another PC, where they reached only whoever works there. */
export function followRewordingElsewhere(services: Services, before: Task, { result }: Task): void {
  const { said } = before.result ?? {};
  const [was, is] = [before.result, result].map((one) => asText(asObject(one?.answer).text));
  if (!said || said !== result?.said || !is || is === was) return;
  const by = services.chats.message(said)?.authorId ?? assigneeOf(before) ?? humanId;
  seeToReachedHere(services, 'words', { before, by, now: is });
}

/**
 * Somebody has deleted the words that answered a question. While nobody has acted on them, the question is open again; else it
 * stays answered, without them.
 */
export function forgetAnswer(services: Services, line: Message, by: string): void {
  const { db, tasks, chats, clock } = services;
  const todo = new TasksRepo(db).answeredIn(line.id);
  const message = chats.message(todo?.messageId ?? line.replyTo ?? '');
  const wasRead = waitingForAnswer(services, { message, task: todo }).some((id) => isRead(services, id, line));
  if (!todo) {
    if (line.kind === 'answer') forgetReceipts(services, line, wasRead);
    return;
  }
  const change = changeToUndo(todo, clock.now());
  if (change?.kind === 'finish' && !wasRead) tasks.undo(todo.id, by, change.id);
  // An undo keeps what it took back.
  tasks.emit(tasks.mutate(todo.id, (task) => setWords(task, line.id, { summary: noWords, evidence: [], answer: {} })));
}

/** A question that is no to-do has its answer beside its line. */
function forgetReceipts({ kv, bus, clock, db }: Services, { replyTo, meta }: Message, wasRead: boolean): void {
  for (const { key, value } of kv.list(blockStateNamespace, `${replyTo}:`)) {
    const { answered, summary } = asObject(value);
    if (answered !== true || summary !== meta.answer?.summary) continue;
    if (wasRead) kv.set(blockStateNamespace, key, { answered, summary: noWords }, clock.now());
    else kv.delete(blockStateNamespace, key);
    const blockIndex = Number(key.split(':')[1]);
    db.afterCommit(() => bus.emit('block.state', { messageId: replyTo ?? '', blockIndex }));
  }
}

function isRead({ chats, turns, kv }: Services, agentId: string, line: Message): boolean {
  const isAtWork = turns.activity().some((turn) => turn.agentId === agentId && turns.hasLine(turn.runId, line));
  return isAtWork || !unreadTest({ chats, kv }, agentId, line.conversationId)(line);
}

function setWords({ result, ledger }: Task, lineId: string, words: Partial<TaskResult>): void {
  const copies = (ledger.changes ?? []).flatMap(({ before, after }) => [before.result, after.result]);
  for (const copy of [result, ...copies]) if (copy?.said === lineId) setFields(copy, words);
}
