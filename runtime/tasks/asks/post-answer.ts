import { dropUndefined } from '../../../common/columns.ts';
import { humanId, isHumanId, systemId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, isClosedStatus, lastMoved, rootTaskId } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { answerModelHint } from '../../models/chat-model-choice.ts';
import { withHome } from '../../models/home/nearby-line.ts';
import { appAnswerNote } from '../../org/agent-texts/lines/message-text.ts';
import { messageIdFor } from '../../org/chats/lines/message-id.ts';
import { markAddressed } from '../../org/delivery/addressed-marks.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import { workItemFor } from '../../org/task-rooms/work-item.ts';
import type { Services } from '../../services.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { wordsOfLine } from '../../turns/input/words-of.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { agentNow } from '../../visibility/caller.ts';
import { isColleague } from '../../visibility/colleague-ids.ts';
import { isPartnerHere } from '../../visibility/partner.ts';
import { type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { endHeardAt } from '../work/announcements/news-of-end.ts';
import type { AnswerFile } from './answer-files.ts';
import { isRepeating } from './repeating-todo.ts';

/** An answer may be as long as a message, and ids are indexed. */
const maxPlainChars = 4000;

/** An ask, and who answers it. */
export interface AnsweredAsk {
  by: string;
  /** A mini-app wrote the answer; the person only pressed something in it. */
  byApp?: boolean;
  /** The line that holds the ask, its to-do and its chat; an ask can lack any of them. */
  message?: Message;
  blockIndex?: number;
  task?: Task;
  conversationId?: string;
  blockKey: string;
  clientId?: string;
  /** Some of its words may be somebody else's: none of them is an order. */
  pasted?: boolean;
}

export interface AnswerRequest extends AnsweredAsk {
  text: string;
  summary: string;
  /** The ask's title. */
  question?: string;
  /** The block key; for a repeating to-do followed by "@" and the count of its answers. */
  receiptKey: string;
  files: AnswerFile[];
  wake: boolean;
}

/** Posts the answer into the ask's chat and wakes whoever goes on with it. Without a line, the wake carries the text. */
export function postAnswer(services: Services, request: AnswerRequest): void {
  const line = guarded(services.log, 'answer line not posted', () => postLine(services, request));
  if (request.wake) wakeForAnswer(services, request, line);
}

type Answer = Pick<AnswerRequest, 'by' | 'byApp' | 'task' | 'message' | 'question' | 'blockKey' | 'text' | 'files'>;

export function wakeForAnswer(services: Services, answer: Answer, line: Message | undefined): void {
  // It waits for one that is archived, which may be restored.
  for (const agentId of waitingForAnswer(services, answer).filter((id) => services.agents.get(id)))
    wakeOne(services, agentId, answer, line);
}

/** In the chat of its line. An agent that has been taken out of that reads nothing there, and is told the answer itself. */
function wakeOne(services: Services, agentId: string, answer: Answer, line: Message | undefined): void {
  const workId = workOfAsk(services, answer, agentId);
  if (line && services.chats.isMember(line.conversationId, agentId)) {
    wakeInChat(services, agentId, line, workId, answer.task);
    return;
  }
  const taskId = workId ?? answer.task?.id;
  const coalesceKey = `answer:${answer.blockKey}`;
  const wokenBy = wordsOfAnswer(services, answer);
  const dueAt = answer.task && endHeardAt(services, answer.task);
  services.wakes.wake({ agentId, reason: 'answer', taskId, note: answerNote(answer), coalesceKey, wokenBy, dueAt });
}

export function wordsOfAnswer(services: Services, answer: Pick<AnsweredAsk, 'by' | 'message' | 'task'>): WhoseWords {
  const answerer = isColleague(answer.by) && !isPartnerHere(services, answer.by) ? [answer.by] : [];
  return wordsFor([...behindAsk(services, answer), ...answerer]);
}

export function askerOf({ message, task }: Pick<AnsweredAsk, 'message' | 'task'>): string | undefined {
  if (message?.authorKind === 'agent') return message.authorId;
  return task?.createdBy === humanId || task?.createdBy === systemId ? undefined : task?.createdBy;
}

/** Whoever asked, and whoever else has the work by now for which they did: its holder reads there that the question is open. */
export function waitingForAnswer(services: Services, ask: Pick<AnsweredAsk, 'message' | 'task'>): string[] {
  const askedFor = askedForIn(services, ask);
  const holder = askedFor && rootTaskId(askedFor) === ask.task?.parentId ? agentOwnerOf(askedFor) : undefined;
  return [...new Set([askerOf(ask) ?? [], holder ?? []].flat())];
}

/** The task that the agent goes on with once it has its answer: the one on which it worked when it asked, or that of the quest. */
export function workOfAsk(
  services: Services,
  { message, task }: Pick<AnsweredAsk, 'message' | 'task'>,
  agentId: string,
): string | undefined {
  const askedFor = askedForIn(services, { message });
  if (askedFor && agentOwnerOf(askedFor) === agentId) return askedFor.id;
  const quest = task?.parentId ? services.tasks.get(task.parentId) : undefined;
  return quest ? workItemFor(quest, agentId).id : task?.parentId;
}

/** The open task that the turn was about in which the question was asked. */
function askedForIn({ tasks, runs }: Services, { message }: Pick<AnsweredAsk, 'message'>): Task | undefined {
  const { taskId } = (message?.runId && runs.get(message.runId)) || {};
  const askedFor = taskId ? tasks.get(taskId) : undefined;
  return isClosedStatus(askedFor?.status) ? undefined : askedFor;
}

/** The colleagues for whom the agent asked. The answer orders no more than their words did, whoever gives it. */
export function behindAsk(services: Services, { message, task }: Pick<AnsweredAsk, 'message' | 'task'>): string[] {
  const ofLine = message?.authorKind === 'agent' ? speakersOf(services, '', [message]).colleagues : [];
  return [...new Set([...ofLine, ...(task ? behindTask(task) : [])])];
}

/** Whether the answer with this client id stands in the chat already. */
export function answerPosted({ chats }: Services, { conversationId, clientId }: AnsweredAsk): boolean {
  return Boolean(conversationId && clientId && chats.messageStore.sent(conversationId, `ans:${clientId}`));
}

function postLine(services: Services, request: AnswerRequest): Message | undefined {
  const { conversationId, by, byApp, task, receiptKey, summary } = request;
  if (!conversationId) return undefined;
  const modelHint = request.message && withHome(services, answerModelHint(services, request.message));
  const question = request.question ? cutText(request.question, 160) : undefined;
  const behind = behindAsk(services, request);
  return services.chats.send({
    conversationId,
    kind: 'answer',
    body: request.text,
    authorId: by,
    authorKind: isHumanId(by) ? 'human' : 'agent',
    replyTo: request.message?.id,
    taskId: task?.id,
    clientId: clientIdOf(request),
    marks: request.pasted && { pasted: [{ start: 0, end: request.text.length }] },
    meta: {
      answer: dropUndefined({
        blockKey: receiptKey,
        taskId: task?.id,
        summary,
        question,
        byApp: byApp || undefined,
        byAgent: isHumanId(by) ? agentNow() : undefined,
      }),
      ...(modelHint && { modelHint }),
      ...(behind.length > 0 && { answersFor: behind }),
    },
    attachments: request.files.map(({ attachment }) => attachment),
  });
}

/** The id that the line of an answer gets in its chat. */
export function answerLineId(request: AnswerRequest): string | undefined {
  return request.conversationId && messageIdFor(request.conversationId, clientIdOf(request));
}

function clientIdOf(request: AnswerRequest): string {
  const { task, clientId } = request;
  // The company posts the answer too, and knows nothing of what this PC calls it: both have to make the same line.
  const isView = task?.ofCompany && !isRepeating(task);
  return `ans:${(!isView && clientId) || defaultClientId(request)}`;
}

/**
 * By the block alone, the answer to a later ask with its id, or to a reopened to-do, would pass for a repeat and be lost. Two
 * PCs out of each other's reach may take one answer each: another text is another line, or one would stand for the other.
 */
function defaultClientId({ receiptKey, task, message, text }: AnswerRequest): string {
  const ask = task ? `${receiptKey}:${task.id}:${lastMoved(task)}` : `${receiptKey}:${message?.id}`;
  return `${ask}:${text.length > maxPlainChars ? sha256Hex(text) : text}`;
}

function wakeInChat(services: Services, agentId: string, line: Message, taskId?: string, ask?: Task): void {
  const { conversationId } = line;
  markAddressed(services, line, [agentId]);
  const work = taskId ? services.tasks.get(taskId) : undefined;
  // Elsewhere the line itself may wake the agent, too, and that must not become a second turn, without the task.
  const isInRoom = work !== undefined && rootTaskId(work) === conversationId;
  const coalesceKey = isInRoom ? `task:${taskId}` : chatCoalesceKey(conversationId);
  const wokenBy = wordsOfLine(services, line);
  const dueAt = ask && endHeardAt(services, ask);
  services.wakes.wake({ agentId, reason: 'message', conversationId, taskId, coalesceKey, wokenBy, dueAt });
  if (line.authorKind !== 'human') return;
  const offer = () => services.turns.offer(agentId, conversationId, 'normal');
  services.db.afterCommit(() => void guardedAsync(services.log, 'answer fold failed', offer));
}

function answerNote({ task, question, text, byApp, files }: Answer): string {
  const title = task?.title || question;
  const paths = files.flatMap(({ path, attachment: { name, mime } }) =>
    path ? `path: ${path} (${name}, ${mime})` : [],
  );
  return [
    title ? `Reply to my to-do "${cutText(title, 120)}":` : 'Reply to my to-do:',
    text,
    ...(byApp ? [appAnswerNote] : []),
    ...paths,
  ].join('\n');
}
