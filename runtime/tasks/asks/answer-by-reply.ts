import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { hasSecretField, isAccessRequestTodo, isImportantAsk } from '../../../common/blocks/ask-rules.ts';
import { yesNoOptions } from '../../../common/blocks/catalog/aliases.ts';
import { isHumanId } from '../../../common/ids.ts';
import { type JsonObject, trimmed } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isAnsweredInWords } from '../../../common/tasks/asks/answered-in-words.ts';
import { choiceOptions } from '../../../common/tasks/cards/waiting-card.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { type AnsweredAsk, behindAsk, wakeAsker } from './post-answer.ts';
import { isBeingAnswered } from './typed-answer.ts';

const maxCandidates = 10;

/** For every new line: what a person typed to an ask closes its to-do. The line itself reaches the asker like any. */
export function answerByReply(services: Services, line: Message): void {
  const { kind, replyTo, authorId } = line;
  const text = line.body.trim();
  if (kind !== 'text' || !isHumanId(authorId) || line.meta.passedOn || !text) return;
  guarded(services.log, 'answering an ask by reply failed', () => {
    const todo = replyTo ? meantBy(text, asksOfLine(services, replyTo, authorId)) : askBefore(services, line, text);
    if (!todo) return;
    const ask = { task: todo, message: todo.messageId ? services.chats.message(todo.messageId) : undefined };
    noteForWhom(services, line, ask);
    services.tasks.finish(
      todo.id,
      { status: 'done', summary: summaryLine(text), answer: { text }, said: line.id },
      authorId,
    );
    // In a group, a line that names nobody may go to others, and none says for which task it is.
    wakeAsker(services, todo.createdBy, { ...ask, by: authorId, blockKey: todo.id, text, files: [] }, line);
  });
}

/** Before the line reaches anybody. */
function noteForWhom(services: Services, line: Message, ask: Pick<AnsweredAsk, 'message' | 'task'>): void {
  const answersFor = behindAsk(services, ask);
  if (answersFor.length === 0) return;
  line.meta.answersFor = answersFor;
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}

function asksOfLine({ tasks }: Services, messageId: string, personId: string): Task[] {
  return tasks.repo
    .personTodosOfLine(messageId)
    .filter(({ status, widget }) => !isClosedStatus(status) && widget)
    .reverse()
    .slice(0, maxCandidates)
    .filter(({ widget }) => widget?.type !== 'timer' && widget?.type !== 'app')
    .filter((todo) => !isAccessRequestTodo(todo) && assigneeOf(todo) === personId);
}

/**
 * The ask that a line without a reply mark answers: the person's next words in its chat, or in its task's room. A
 * question back leaves it open, and so does a line to somebody else. An answer that they are still typing into it stands
 * for itself, unless they say one of those that it offers.
 */
function askBefore(services: Services, line: Message, text: string): Task | undefined {
  const { chats, tasks } = services;
  const { conversationId, seq, authorId, mentions, meta, silent } = line;
  if (silent || meta.via === 'schedule' || meta.via === 'script' || /[?？؟]/.test(text)) return undefined;
  const since = chats.messageStore.lastStatementAt(conversationId, seq, authorId);
  const asks = tasks.repo
    .openAsksIn(conversationId, authorId, since)
    .filter(({ createdBy }) => chats.isMember(conversationId, createdBy))
    .filter(({ createdBy }) => mentions.length === 0 || mentions.includes(createdBy));
  const ask = meantBy(text, asks);
  if (!ask || offers(ask, text)) return ask;
  return isQuestion(ask) && !isBeingAnswered(services, ask) ? ask : undefined;
}

/** Words alone can answer it. */
function isQuestion(task: Task): boolean {
  return isAnsweredInWords(task) && !hasSecretField(task.widget ?? {});
}

/** Of several asks, only one that offers the reply as an answer. */
function meantBy(reply: string, asks: Task[]): Task | undefined {
  if (asks.length < 2) return asks[0];
  const matching = asks.filter((ask) => offers(ask, reply));
  return matching.findLast(({ priority, widget = {} }) => priority >= 1 || isImportantAsk(widget)) ?? matching.at(-1);
}

function offers({ widget }: Task, reply: string): boolean {
  return offeredWords(widget).some((word) => word.toLowerCase() === reply.toLowerCase());
}

function offeredWords({ type, options, confirmLabel }: JsonObject = {}): readonly string[] {
  if (type === 'choice') return choiceOptions(options).map(({ label }) => label);
  if (type === 'confirm') return [trimmed(confirmLabel) || 'Done'];
  return type === 'approve' ? yesNoOptions : [];
}
