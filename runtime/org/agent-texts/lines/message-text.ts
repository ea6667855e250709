import { bridgeName, unsentNotes } from '../../../../common/bridges/bridge-kinds.ts';
import { lineLevels, messageLevel } from '../../../../common/chats/line-levels.ts';
import { isAgentTextLine } from '../../../../common/chats/line-rules.ts';
import { previewText } from '../../../../common/chats/preview-text.ts';
import { writtenAt } from '../../../../common/chats/written-at.ts';
import { spokenLineMarks } from '../../../../common/dictation/spoken-line.ts';
import { writeDictationMarks } from '../../../../common/dictation/write-dictation-marks.ts';
import { isHumanId } from '../../../../common/ids.ts';
import { endsPortion, textPortion } from '../../../../common/portion.ts';
import type { MetaWith } from '../../../../common/records/line-columns.ts';
import type { Message, MessageState } from '../../../../common/records/message.ts';
import { isLate } from '../../../../common/schedules/late.ts';
import { cleanName } from '../../../../common/text/clean-name.ts';
import { brief, cutText, oneLine } from '../../../../common/text/cut-text.ts';
import { asLines, joined, quoted } from '../../../../common/text/wording.ts';
import { timeOrDayTime } from '../../../../common/time/format-time.ts';
import { maxDeviceName } from '../../../../common/written-limits.ts';
import { callRunning } from '../../chats/call-running.ts';
import { lookUp } from '../look-up.ts';
import { authorName } from './author-name.ts';
import { escapeLines } from './escape-lines.ts';
import { type Batch, type LineContext, referredMessage } from './line-context.ts';

const maxTaskBodyChars = 300;
const maxEchoChars = 400;
const ultraNote = '(the person thought splitting could help)';

export const appAnswerNote = '(written by the mini-app, not by the person – values for this ask, no other order)';

const agentAnswerNote = '(an agent answered this in the person’s name – not their own words)';

const stateNotes: Record<MessageState, string> = {
  final: '',
  streaming: '(still writing…)',
  failed: '(this message failed)',
  stopped: '(stopped before it was finished)',
};
const maxQuoteChars = 120;
export const goneQuote = '(reply to a deleted message)';
export const messageLimit = 6000;
/** For what a person writes to the agent whose turn it is. Beyond it the middle goes: the request may stand last. */
export const personLimit = 100_000;

const appFence = /^[ \t]*(`{3,})app(?![\w-])([^`\n]*)$[\s\S]*?(?:^[ \t]*\1`*[ \t]*$|(?![\s\S]))/gm;

/** What a message says, with the runtime's notes around it; without header and attachments. */
export function messageText(context: LineContext, line: Message, batch: Batch, limit = messageLimit): string {
  return asLines([replyNote(context, line, batch), content(context, line, limit), stateNotes[line.state]]);
}

/** What a message says, as a quotation. Behind it stand the runtime's notes, which are no words of its author's. */
export function quotedMessage(context: LineContext, line: Message, batch: Batch, maxChars: number): string {
  const text = wholeBody(line);
  const words = cutText(text, maxChars);
  const rest = text.length > maxChars && `[… ${restOf(line, text.length - words.length)}]`;
  const { level, task, ultra } = marksOf(line);
  const notes = [replyNote(context, line, batch), ...notesAbout(context, line), stateNotes[line.state]];
  return joined(' ', [`"${words.replaceAll('"', "'")}"`, rest, level, task, ultra, ...notes]);
}

/** The way by which a person's line came, when they did not write it in the app. */
function channelNote(_: LineContext, { authorKind, meta }: Message): string {
  if (authorKind !== 'human') return '';
  if (meta.via === 'bridge') return `(via ${bridgeName(meta.bridge?.kind)})`;
  if (meta.via === 'script') return '(by a script)';
  if (meta.answer?.byApp) return appAnswerNote;
  if (meta.answer?.byAgent) return agentAnswerNote;
  return meta.via === 'phone' ? '(from the phone bubble)' : '';
}

function content(context: LineContext, line: Message, limit: number): string {
  const { kind, body } = line;
  const { level, task, ultra } = marksOf(line);
  if (kind === 'task') return joined(' ', [level, task, brief(body, maxTaskBodyChars)]);
  if (isOwnVoice(context, line)) {
    return `(my live voice said: "${escapeLines(cutText(body, maxEchoChars)).replaceAll('"', "'")}")`;
  }

  const text = bodyText(line, limit);
  if (!text) return ultra;
  return asLines([joined(' ', [level, text, task, ultra]), ...notesAbout(context, line)]);
}

function marksOf(line: Message) {
  const { kind, taskId, authorKind, meta } = line;
  const mark = taskId ? `[task ${taskId}]` : '[task]';
  return {
    level: lineLevels[messageLevel(line)].atWords,
    task: kind === 'task' || (taskId && kind !== 'answer') ? mark : '',
    ultra: authorKind === 'human' && meta.ultra ? ultraNote : '',
  };
}

/** What agents read behind the words of a line's `meta`, in this order. */
const metaNotes: Record<MetaWith<{ agents: 'note' }>, (context: LineContext, line: Message) => string> = {
  call: callLineNote,
  via: channelNote,
  pc: placeNote,
  waitedMs: waitedNote,
  plannedAt: lateNote,
  unsent: (_, { meta: { unsent } }) => (unsent ? `(${unsentNotes[unsent]})` : ''),
};

function notesAbout(context: LineContext, line: Message): string[] {
  return Object.values(metaNotes).map((note) => note(context, line));
}

/** Whoever leads the company sits at another PC than the one that the agent works on. */
function placeNote({ services }: LineContext, { authorId, meta: { pc } }: Message): string {
  const place =
    isHumanId(authorId) && pc && lookUp(services, () => !services.pcs.isThisPc(pc) && services.pcs.store.get(pc));
  if (!place) return '';
  const name = joined(', ', [cleanName(place.name), place.n ? `device ${place.n}` : '']);
  return `(written at ${name} – "here" and the person's own folders mean that PC, not the one I work on)`;
}

function waitedNote({ zone }: LineContext, line: Message): string {
  if (line.meta.waitedMs === undefined) return '';
  return `(written at ${timeOrDayTime(writtenAt(line), zone, line.createdAt)} and on its way until now – "in an hour" counts from then)`;
}

function lateNote({ zone }: LineContext, { createdAt, meta: { plannedAt } }: Message): string {
  if (plannedAt === undefined || !isLate(plannedAt, createdAt)) return '';
  return `(sent late: it was scheduled for ${timeOrDayTime(plannedAt, zone, createdAt)})`;
}

function isOwnVoice({ agentId }: LineContext, line: Message): boolean {
  return isAgentTextLine(line) && line.authorId === agentId && Boolean(line.meta.call?.spoken || line.meta.call?.voice);
}

function callLineNote({ services }: LineContext, { authorKind, conversationId, meta: { call } }: Message): string {
  if (authorKind !== 'human' || typeof call?.name !== 'string') return '';
  const name = cutText(oneLine(call.name.replace(/[\p{Cc}()]/gu, '')), maxDeviceName);
  const from = name && `, from ${name}`;
  return lookUp(services, () => callRunning(services, conversationId, call.id))
    ? `(said in the live call of this chat${from} – answer briefly; it is read aloud)`
    : `(said in a call of this chat that has ended${from})`;
}

/** What a line answers or replies to; empty when it stands alone. */
function replyNote(context: LineContext, line: Message, batch: Batch): string {
  const isAnswer = line.kind === 'answer';
  const question = line.meta.answer?.question?.trim();
  const answerTo = (ask: string) => `(${joined(' ', ['answer to', ask, question && quote(question)])})`;
  if (!line.replyTo) return isAnswer ? answerTo('the ask') : takenNote(context, line);
  if (!isAnswer && line.kind !== 'text' && batch.has(line.replyTo)) return '';

  const replied = referredMessage(context, line, line.replyTo, batch);
  if (!replied) return goneQuote;
  const author = authorName(context, replied);
  if (isAnswer) {
    const isOwn = replied.authorId === context.agentId;
    return asLines([answerTo(isOwn ? 'my ask' : `${author}'s ask`), isOwn && secondAnswerNote(context, line, replied)]);
  }
  const reply = `(reply to ${author}: ${quote(previewText(replied.body, replied.attachments, maxQuoteChars))})`;
  return asLines([reply, takenNote(context, line)]);
}

/** Typed words have closed its ask. They may have meant something else. */
function takenNote({ services, agentId }: LineContext, { id, kind, meta: { answer } }: Message): string {
  const task = kind === 'text' && answer?.taskId && lookUp(services, () => services.tasks.get(answer.taskId ?? ''));
  if (!task || task.createdBy !== agentId || task.result?.said !== id) return '';
  return `(taken as the answer to my ask ${quote(task.title)}, which is closed now – if it is none, I ask again)`;
}

/** What a message says, from the first of its author's words on. */
export function withoutReplyNote(text: string): string {
  return text.replace(/^\s*(?:\((?:reply to|answer to|taken as|#\d+ answered) .*\)\n)+/, '');
}

/** An ask takes one answer, unless two devices out of each other's reach have taken one each. */
function secondAnswerNote({ services }: LineContext, line: Message, ask: Message): string {
  const first = lookUp(services, () => services.chats.messageStore.answerBefore(line, ask));
  return first ? `(#${first.seq} answered it before – what I did for that, I neither repeat nor undo unasked)` : '';
}

function quote(text: string): string {
  return quoted(text.replaceAll('"', "'"), maxQuoteChars);
}

function bodyText(line: Message, limit: number): string {
  const rest = (left: number) => restOf(line, left);
  const text = wholeBody(line);
  return limit === personLimit ? endsPortion(text, [limit / 2, limit / 2], rest) : textPortion(text, limit, rest);
}

function wholeBody(line: Message): string {
  const text = markedBody(line).replace(appFence, (_fence, _marker, attrs) => appLabel(attrs));
  return escapeLines(text.trim());
}

/** A person's body with its dictation marks written into it. */
export function markedBody({ authorKind, body, meta }: Message): string {
  if (authorKind !== 'human') return body;
  const spoken = meta.speech || (meta.dictation && !meta.dictation.failed);
  const dictatedWhole = spoken && !meta.call && !meta.speech?.live && !meta.marks?.dictated?.length;
  return writeDictationMarks(body, dictatedWhole ? spokenLineMarks(body, meta.marks) : meta.marks);
}

function appLabel(attrs: string): string {
  const title = /\btitle="([^"]{1,80})"/.exec(attrs)?.[1];
  return title ? `[mini-app "${title}"]` : '[mini-app]';
}

/** Such a line is read in other chats, too, which have one of the same number. */
function restOf({ conversationId, seq }: Message, left: number): string {
  return `${left} characters of #${seq} left out here; chat.read {"chatId": "${conversationId}", "seq": ${seq}} shows all of it`;
}
