import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { asksForTodo, hasSecretField, isAccessRequestTodo } from '../../../common/blocks/ask-rules.ts';
import { askedWords } from '../../../common/blocks/asked-words.ts';
import { yesNoOptions } from '../../../common/blocks/catalog/aliases.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { askInChat, textWithoutBlocks, uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { isSentAlone, type Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { isAnsweredInWords } from '../../../common/tasks/asks/answered-in-words.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { isPlainYes } from '../../../common/text/plain-yes.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { quoted } from '../../../common/text/wording.ts';
import { guarded } from '../../../machine/log/log.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { isQuestion } from '../../turns/input/answered-question.ts';
import { onlyPersonIn } from './asked-person.ts';
import { blockKeyOf } from './block-todo.ts';
import { offers, spoken } from './offered-answers.ts';
import { type AnsweredAsk, behindAsk, wakeForAnswer } from './post-answer.ts';
import { isBeingAnswered } from './typed-answer.ts';

const linesLookedAt = 20;

/** The ask that a line answers, or the questions of which it may answer any. */
type Meant = { task: Task; open?: undefined } | { task?: undefined; open: string[] };

const maxCandidates = 10;
const maxNamed = 3;

/**
 * For every new line: what a person typed to an ask closes its to-do. The line itself reaches the asker like any. What is said
 * in a call closes none: nobody knows here which question was heard by then.
 */
export function answerByReply(services: Services, line: Message): void {
  const { kind, replyTo, authorId, meta } = line;
  const text = line.body.trim();
  if (kind !== 'text' || !isHumanId(authorId) || meta.passedOn || meta.call || !text) return;
  guarded(services.log, 'answering an ask by reply failed', () => {
    const meant = replyTo ? askRepliedTo(services, line, text) : askBefore(services, line, text);
    if (meant?.open) askWhich(services, line, meant.open);
    else if (!meant) answerPlainAsk(services, line, text);
    const todo = meant?.task;
    if (!todo) return;
    const ask = { task: todo, message: todo.messageId ? services.chats.message(todo.messageId) : undefined };
    const summary = summaryLine(text);
    noteAnswered(services, line, ask, summary);
    services.tasks.finish(todo.id, { status: 'done', summary, answer: { text }, said: line.id }, authorId);
    // In a group, a line that names nobody may go to others, and none says for which task it is.
    const blockKey = blockKeyOf(todo.widget, todo.id);
    wakeForAnswer(services, { ...ask, by: authorId, blockKey, text, files: [] }, line);
  });
}

/** Whoever reads the line, an agent too, sees below it that it has answered nothing yet. */
function askWhich({ chats }: Services, { conversationId, body }: Message, open: readonly string[]): void {
  const more = open.length - maxNamed;
  const named = [...open.slice(0, maxNamed).map((one) => quoted(one, 60)), ...(more > 0 ? [`${more} more`] : [])];
  const text = `Which one? ${quoted(body, 20)} may answer ${listText(named)}. Answer at the question itself, or reply to its line.`;
  chats.status(conversationId, { type: 'note', text });
}

/** Before the line reaches anybody: whoever asked reads for what it was taken. */
function noteAnswered(
  services: Services,
  line: Message,
  ask: { task: Task } & Pick<AnsweredAsk, 'message'>,
  summary: string,
): void {
  const { id } = ask.task;
  line.meta.answer = { blockKey: id, taskId: id, summary };
  const answersFor = behindAsk(services, ask);
  if (answersFor.length > 0) line.meta.answersFor = answersFor;
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}

/** Beside an ask, its line may hold a question that is no to-do, and that alone offers these words. */
function askRepliedTo(services: Services, line: Message, text: string): Meant | undefined {
  const asks = asksOfLine(services, line.replyTo ?? '', line.authorId);
  const isOffered = asks.some(({ widget }) => offers(widget, text));
  return isOffered || !plainAskMeant(services, line, text) ? askMeant(text, asks) : undefined;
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
 * question back leaves it open, and so do a line to somebody else and words that may answer what an agent has asked since. An
 * answer that they are still typing into it stands for itself, and whoever has pressed one since goes on to something else,
 * unless they say one of those that it offers.
 */
function askBefore(services: Services, line: Message, text: string): Meant | undefined {
  const { chats, tasks } = services;
  const { conversationId, seq, authorId, mentions, silent } = line;
  if (silent || isSentAlone(line) || isQuestion(text)) return undefined;
  const since = chats.messageStore.lastStatementAt(conversationId, seq, authorId);
  const asks = tasks.repo
    .openAsksIn(conversationId, authorId, since)
    .filter(({ createdBy }) => chats.isMember(conversationId, createdBy))
    .filter(({ createdBy }) => mentions.length === 0 || mentions.includes(createdBy));
  const meant = askMeant(text, asks);
  const ask = meant?.task;
  if (!ask) return meant;
  const other = askedSince(services, line, ask);
  if (offers(ask.widget, text)) return other && agrees(text) ? { open: [ask.title, other] } : meant;
  const isForOther =
    other ||
    isBeingAnswered(services, ask) ||
    hasPressedSince(services, line, ask) ||
    plainAskMeant(services, line, text);
  return isOpenQuestion(ask) && !isForOther ? meant : undefined;
}

/** What somebody else has asked them here since that is no to-do. */
function askedSince(services: Services, line: Message, task: Task): string | undefined {
  const { authorId } = line;
  const questions = linesBetween(services, task, line)
    .filter((one) => one.kind === 'text' && one.authorId !== authorId)
    .filter(({ mentions }) => mentions.length === 0 || mentions.includes(authorId))
    .flatMap(({ body }) => questionOf(body) || []);
  return questions.at(-1);
}

function hasPressedSince(services: Services, line: Message, task: Task): boolean {
  return linesBetween(services, task, line).some(
    ({ kind, authorId }) => kind === 'answer' && authorId === line.authorId,
  );
}

function linesBetween(
  { chats }: Services,
  { messageId }: Task,
  { conversationId, seq: beforeSeq }: Message,
): Message[] {
  const ask = messageId ? chats.message(messageId) : undefined;
  return chats
    .messages(conversationId, { beforeSeq })
    .filter(({ seq, createdAt }) =>
      ask?.conversationId === conversationId ? seq > ask.seq : createdAt > (ask?.createdAt ?? 0),
    );
}

function questionOf(body: string): string | undefined {
  const ask = askInChat(body);
  return ask ? askedWords(ask) : /(?<![^.!?？؟\n])[^.!?？؟\n]*[?？؟]/.exec(textWithoutBlocks(body))?.[0].trim();
}

/** Words alone can answer it. */
function isOpenQuestion(task: Task): boolean {
  return isAnsweredInWords(task) && !hasSecretField(task.widget ?? {});
}

/** Of several asks, one that offers the reply as an answer. */
function askMeant(reply: string, asks: Task[]): Meant | undefined {
  const [task, ...others] = asks.length < 2 ? asks : asks.filter((ask) => offers(ask.widget, reply));
  return others.length > 0 ? { open: [task, ...others].flatMap((one) => one?.title ?? []) } : task && { task };
}

/** A yes or a no says nothing of what it is about. */
function agrees(reply: string): boolean {
  return isPlainYes(reply) || yesNoOptions.map(spoken).includes(spoken(reply));
}

/** A question that is no to-do is answered by one of its own options, typed in place of pressed. The line then says so. */
function answerPlainAsk(services: Services, line: Message, text: string): void {
  const blockKey = plainAskMeant(services, line, text);
  if (!blockKey) return;
  line.meta.answer = { blockKey, summary: summaryLine(text) };
  services.chats.messageStore.update(line);
  publishMessage(services, line, 'message.updated');
}

/** Where two questions offer these words, it is for the asker to tell which was meant. */
function plainAskMeant(services: Services, line: Message, text: string): string | undefined {
  if (line.silent || isSentAlone(line)) return undefined;
  const [meant, ...others] = asksBefore(services, line).flatMap((asking) =>
    uiBlocksOf(asking.body)
      .filter(({ block }) => isAskBlock(block) && !asksForTodo(block) && offers(block, text))
      .map(({ block, index }) => blockKeyOf(block, `${asking.id}:${index}`)),
  );
  return others.length > 0 ? undefined : meant;
}

/** The line that this one replies to, or those of agents since the person's last words that asked nothing. */
function asksBefore({ chats }: Services, { conversationId, seq, replyTo, authorId, mentions }: Message): Message[] {
  const before = replyTo
    ? [chats.message(replyTo) ?? []].flat()
    : chats.messages(conversationId, { beforeSeq: seq, limit: linesLookedAt });
  // A line says whom it asks only where there are several.
  const asked = onlyPersonIn(chats, conversationId) ?? humanId;
  const said = before.findLastIndex((one) => one.authorId === authorId && one.kind === 'text' && !isQuestion(one.body));
  return before
    .slice(said + 1)
    .filter(({ authorKind, kind }) => authorKind === 'agent' && kind === 'text')
    .filter((asking) => (asking.meta.asks ?? asked) === authorId)
    .filter((asking) => mentions.length === 0 || mentions.includes(asking.authorId));
}
