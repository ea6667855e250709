// A mail's turn asks the owner in the chat of its mailbox. What its question named in few words, their plain yes allows: they
// are not asked again.
import { existsSync } from 'node:fs';
import { relative } from 'node:path';
import { splitMessageParts } from '../../../common/blocks/message/split-message-parts.ts';
import { shownLines } from '../../../common/markdown/shown-lines.ts';
import { isOwnersOwn, isWords, type Message } from '../../../common/records/message.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { isPlainYes } from '../../../common/text/plain-yes.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { mailboxesOfChat } from '../../tasks/mailbox-chat.ts';
import { answeredBy, answeredIn } from '../../turns/input/answered-line.ts';
import { asksSomething } from '../../turns/input/answered-question.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { letterOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind, isForSame } from '../../visibility/colleague-turn.ts';
import { isDictated } from './owners-order.ts';
import type { NamedFacts } from './yes.ts';

/** Of a longer question nobody reads the end. */
const maxQuestion = 300;
const maxLines = 12;
const linesLookedAt = 20;
const mailAddress = /[^\s<>()"',;:]+@[^\s<>()"',;:?!]+/g;

/**
 * A new file that the question named, whole or from the workspace on; `path` is where it would really lie. Who agrees to a
 * name has not read that something stands there, which would be lost.
 */
export function isFileNamed(
  services: Pick<Services, 'paths' | 'db' | 'runs' | 'chats'>,
  runId: string | undefined,
  path: string,
): boolean {
  if (existsSync(path)) return false;
  const question = agreedQuestion(services, runId);
  const workspace = resolveRealPath(services.paths.workspace);
  const inside = realPathWithin(workspace, path) ? relative(workspace, path) : '';
  return [path, inside].some((name) => holds(question, name));
}

/** All of the address, but for its scheme and a slash at its end. */
export function isAddressNamed(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  runId: string | undefined,
  address: string,
): boolean {
  const question = agreedQuestion(services, runId);
  const bare = address.replace(/\/$/, '');
  return [bare, `${bare}/`].some((one) => holds(question, one));
}

/** The question named whom the reply reaches, and nobody else, and quoted every word that the agent wrote. */
export function isReplyNamed(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  runId: string | undefined,
  reply: NamedFacts['reply'],
): boolean {
  if (!reply) return false;
  const question = agreedQuestion(services, runId);
  const addressesIn = (text: string) => Array.from(text.matchAll(mailAddress), ([one]) => one.replace(/\.$/, ''));
  const [named, to] = [addressesIn(question), addressesIn(reply.to)];
  const isSame = to.length > 0 && to.every((one) => named.includes(one)) && named.every((one) => to.includes(one));
  return isSame && question.includes(comparable(`"${reply.text}"`));
}

/** The owner has dictated every word of it, as the answer to the letter on which the turn works, and it reaches one address. */
export function isReplyDictated(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  runId = '',
  reply: NamedFacts['reply'],
): boolean {
  const chatId = services.runs.get(runId)?.conversationId;
  if (!reply?.only || !reply.letter || !chatId || mailboxesOfChat(services, chatId).length === 0) return false;
  const line = services.chats.messages(chatId, { limit: linesLookedAt }).findLast(isOwnersOwn);
  const people = colleaguesBehind(services, runId);
  const isTheirs = people.length > 0 && people.every((id) => letterOf(id) === reply.letter);
  if (!line || !isTheirs || !isForSame(speakersOf(services, '', [line]).colleagues, people)) return false;
  return isDictated(services, line, reply.text);
}

/** What the owner has read and said yes to, for this turn; empty when their newest words there are anything else. */
function agreedQuestion(services: Pick<Services, 'db' | 'runs' | 'chats'>, runId = ''): string {
  const chatId = services.runs.get(runId)?.conversationId;
  if (!chatId || mailboxesOfChat(services, chatId).length === 0) return '';
  const lines = services.chats.messages(chatId, { limit: linesLookedAt }).filter(isWords);
  const answer = lines.findLast(isOwnersOwn);
  if (!answer || !isPlainYes(answer.body)) return '';
  const [asked] = answeredBy(services, answer).flatMap((id) => services.chats.message(id) ?? []);
  if (!asked || !answeredIn(services, runId).includes(asked.id)) return '';
  if (!answer.replyTo && !isAskedAlone(lines, asked, answer)) return '';
  // Over there, or in a call, it was not as the page draws it.
  if (answer.meta.via === 'bridge' || answer.meta.call) return '';
  return readWhole(answer.meta.answer?.question ?? asked.body);
}

/** Empty for what is long, or holds more than running text. */
function readWhole(question: string): string {
  const isText = splitMessageParts(question).every(({ kind }) => kind === 'markdown');
  const lines = (isText && shownLines(question)) || [];
  const text = lines.join(' ');
  return lines.length > maxLines || text.length > maxQuestion ? '' : comparable(text);
}

/** Another turn may have asked something just before the owner pressed Enter. What others only told leaves no doubt. */
function isAskedAlone(lines: readonly Message[], asked: Message, answer: Message): boolean {
  const before = lines.filter(({ seq }) => seq < answer.seq);
  const since = before.slice(before.findLastIndex(isOwnersOwn) + 1);
  return since.every(({ runId, body }) => runId === asked.runId || !asksSomething(body));
}

function comparable(text: string): string {
  return oneLine(text.replace(/\bhttps?:\/\//gi, '').replace(/[“”„«»]/g, '"'));
}

/** Not as a part of a longer name. */
function holds(question: string, given: string): boolean {
  const name = comparable(given);
  const at = name ? question.indexOf(name) : -1;
  if (at < 0) return false;
  const rest = question.slice(at + name.length);
  const isWhole =
    !/[\p{L}\p{N}_/\\@.:~-]$/u.test(question.slice(0, at)) && !/^[.:]*[\p{L}\p{N}_/\\@%?#=&~+-]/u.test(rest);
  return isWhole || holds(rest, given);
}
