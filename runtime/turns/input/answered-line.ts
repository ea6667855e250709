// An agent that works for somebody else may ask the owner in their chat, and the owner's "yes" is theirs, but what it agrees
// to is not. So their turn keeps which line they answered, and whatever it begins does too.
import { humanId } from '../../../common/ids.ts';
import { isOwnersOwn, isWords, type Message } from '../../../common/records/message.ts';
import { keywordsOf } from '../../../common/text/keywords.ts';
import type { Services } from '../../services.ts';
import { wasTold } from '../../sync/members/told-lines.ts';
import { mailboxesOfChat } from '../../tasks/mailbox-chat.ts';
import { isColleague } from '../../visibility/colleague-ids.ts';
import { ledLine } from '../../visibility/partner.ts';
import { answeredQuestion, isQuestion } from './answered-question.ts';
import { speakersOf } from './speakers.ts';

const answers = 'Answers';
const linesLookedAt = 20;
/** A live voice remembers more of its call. */
const voiceLinesLookedAt = 100;

/**
 * The lines of turns for others that stand behind this one. The owner answers the one they reply to, or the last that they
 * were told. An agent passes on what its own turn answers.
 */
export function answeredBy(services: Pick<Services, 'db' | 'runs' | 'chats'>, line: Message): string[] {
  if (line.authorKind === 'agent') return line.meta.answers ?? (line.runId ? answeredIn(services, line.runId) : []);
  if (!isOwnersOwn(line)) return [];
  const { chats } = services;
  const before = chats.messages(line.conversationId, { beforeSeq: line.seq, limit: linesLookedAt });
  const isOfMail = mailboxesOfChat(services, line.conversationId).length > 0;
  const asked = isOfMail ? answeredQuestion(before, line) : undefined;
  const told = line.replyTo ? chats.message(line.replyTo) : (asked ?? lastTold(before));
  if (told && line.mentions.length > 0 && !line.mentions.includes(told.authorId)) return [];
  return askedBy(services, told);
}

/** The same for what the owner says in the chat now, before it stands there. */
export function answeredNow(services: Services, chatId: string): string[] {
  return askedBy(services, lastTold(services.chats.messages(chatId, { limit: linesLookedAt })));
}

/** Those for whom a voice speaks now that has no turn: it goes on with what was said last. */
export function behindNext(services: Services, chatId: string): string[] {
  const last = services.chats.messages(chatId, { limit: linesLookedAt }).findLast(isSaid);
  if (!last) return [];
  const asked = isOwnersOwn(last)
    ? answeredBy(services, last).flatMap((id) => services.chats.message(id) ?? [])
    : [last];
  return asked.flatMap((line) => peopleBehind(services, line));
}

/** Those for whom somebody had asked in the chat what is asked there again now, by a voice that has no turn. */
export function behindAgain(services: Services, chatId: string, question: string): string[] {
  if (!isQuestion(question)) return [];
  const lately = services.chats.messages(chatId, { limit: voiceLinesLookedAt });
  const alike = lately.filter((line) => line.authorKind === 'agent' && saysTheSame(line.body, question));
  return [...new Set(alike.flatMap((line) => peopleBehind(services, line)))];
}

/** For the owner's lines that a turn reads. */
export function noteAnswered(services: Services, runId: string, lines: readonly (string | undefined)[]): void {
  const known = answeredIn(services, runId);
  for (const line of new Set(lines)) {
    if (line && !known.includes(line)) services.runs.item(runId, { kind: 'note', name: answers, data: { line } });
  }
}

/** The ids of the lines. */
export function answeredIn({ runs }: Pick<Services, 'runs'>, runId: string): string[] {
  return runs.notes([runId], answers).map(({ data }) => String(data.line));
}

/** Whose wish a turn's step may be, besides the owner's, and the lines since the owner was asked. */
export function answeredWish(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  runId: string,
): { people: string[]; since: Message[] } | undefined {
  const ids = answeredIn(services, runId);
  if (ids.length === 0) return undefined;
  const lines = ids.flatMap((id) => services.chats.message(id) ?? []);
  const since = lines.flatMap(({ conversationId, seq }) => services.chats.messages(conversationId, { afterSeq: seq }));
  return {
    people: [...new Set(lines.flatMap((line) => peopleBehind(services, line)))],
    since,
  };
}

function lastTold(lines: readonly Message[]): Message | undefined {
  return lines.findLast((line) => isSaid(line) && !isOwnersOwn(line) && !line.meta.passedOn);
}

function askedBy(services: Pick<Services, 'db' | 'runs' | 'chats'>, told: Message | undefined): string[] {
  return told?.authorKind === 'agent' && peopleBehind(services, told).length > 0 ? [told.id] : [];
}

/**
 * The lines of turns for others that this one asks again, in a turn of the owner's own: it says much the same, or the owner
 * had only asked back. What the agent asks besides is the owner's matter.
 */
function askedAgain(services: Pick<Services, 'runs' | 'chats'>, told: Message): Message[] {
  const { authorKind, runId, body } = told;
  if (authorKind !== 'agent' || !runId || !isQuestion(body)) return [];
  return answeredIn(services, runId).flatMap((id) => {
    const first = services.chats.message(id);
    if (!first || !isBefore(first, told)) return [];
    return saysTheSame(first.body, body) || wasAskedBack(services, first, told) ? first : [];
  });
}

function wasAskedBack({ chats }: Pick<Services, 'chats'>, { conversationId, seq }: Message, told: Message): boolean {
  const since = chats.messages(conversationId, { afterSeq: seq, limit: linesLookedAt });
  const owners = since.filter((line) => isBefore(line, told) && isOwnersOwn(line) && isSaid(line));
  return owners.length > 0 && owners.every(({ body }) => /[?？؟]\W*$/.test(body));
}

function saysTheSame(one: string, other: string): boolean {
  const [words, others] = [keywordsOf(one), keywordsOf(other)];
  const same = words.filter((word) => others.includes(word)).length;
  return same > 2 && same * 2 >= Math.min(words.length, others.length);
}

function isBefore(one: Message, other: Message): boolean {
  const isEarlier = one.conversationId === other.conversationId && one.seq < other.seq;
  return one.createdAt < other.createdAt || (one.createdAt === other.createdAt && isEarlier);
}

function isSaid(line: Message): boolean {
  return isWords(line) && line.authorKind !== 'system';
}

function peopleBehind(services: Pick<Services, 'db' | 'runs' | 'chats'>, line: Message): string[] {
  const people = speakersOf(services, '', [line]).colleagues.filter(isColleague);
  return people.length > 0 ? people : askedAgain(services, line).flatMap((first) => peopleBehind(services, first));
}

/** Whether the owner wrote the words, too. An answer to what others had asked holds what they filled in. */
export function isByOwner(services: Pick<Services, 'db'>, line: Message): boolean {
  const { answer, answersFor } = line.meta;
  const isLeaders = line.authorId === humanId || ledLine(services.db, line);
  return (
    isLeaders && isOwnersOwn(line) && !answer?.byApp && !answer?.byAgent && !answersFor && !wasTold(services, [line])
  );
}
