import { isPassedOnId } from '../../../common/chats/external-ids.ts';
import { humanId, isHumanId, ownerEntryId } from '../../../common/ids.ts';
import { mailOriginKey } from '../../../common/origin.ts';
import { isOwnersOwn, isWords, type Message } from '../../../common/records/message.ts';
import { readSeqOf } from '../../org/agent-texts/unread.ts';
import { isQuietLook } from '../../org/delivery/quiet/quiet-lines.ts';
import type { Services } from '../../services.ts';
import { wasTold } from '../../sync/members/told-lines.ts';
import { mailboxesOfChat } from '../../tasks/mailbox-chat.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { isColleague, isMailSender, isOutsider, scriptId, sendersOf } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind, isForSame } from '../../visibility/colleague-turn.ts';
import { leaderBehind } from '../../visibility/companys-leader.ts';
import { ledLine } from '../../visibility/partner.ts';
import { strangerOfLine } from '../../visibility/whose-voice.ts';
import type { WokenBy } from '../../visibility/whose-words.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import type { Turn } from '../run/turn.ts';
import { answeredQuestion } from './answered-question.ts';

const linesLookedAt = 20;

export interface Speakers {
  /** A person is among them. */
  person: boolean;
  /** The colleagues who spoke, or for whom an agent did. */
  colleagues: string[];
}

export function speakersOf(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  agentId: string,
  lines: readonly Message[],
): Speakers {
  const said = lines.filter((line) => line.authorId !== agentId && isWords(line));
  // A script's line stands under the person's name.
  const authors = said.map((line) => {
    if (line.meta.via === 'script') return scriptId;
    return strangerOfLine(line) ?? (ledLine(services.db, line) ? humanId : line.authorId);
  });
  const runIds = said.flatMap(({ runId }) => runId ?? []);
  const spokenFor = said.flatMap(({ meta }) => [...(meta.behind ?? []), ...(meta.answersFor ?? [])]);
  const told = wasTold(services, said) ? [ownerEntryId] : [];
  const behind = [
    ...said.flatMap((line) => mailBehind(services, line)),
    ...spokenFor,
    ...told,
    ...colleaguesBehind(services, ...runIds),
  ];
  const colleagues = [...authors.filter(isColleague), ...behind];
  return { person: authors.some(isHumanId), colleagues: [...new Set(colleagues)].sort() };
}

/** Where mail is spoken of, people go on with what they reply to or say yes to, or with what the agent said last. */
function mailBehind(services: Pick<Services, 'db' | 'runs' | 'chats'>, line: Message): string[] {
  const { conversationId: chatId, seq, runId, replyTo } = line;
  const mailboxes = runId ? [] : mailboxesOfChat(services, chatId);
  if (mailboxes.length === 0) return [];
  const { chats } = services;
  const before = chats.messages(chatId, { beforeSeq: seq, limit: linesLookedAt });
  const told = replyTo
    ? chats.message(replyTo)
    : (answeredQuestion(before, line) ?? before.findLast((one) => one.runId && isWords(one)));
  const mail = told?.runId ? colleaguesBehind(services, told.runId).filter(isMailSender) : [];
  return mail.length > 0 ? mail : mailboxes;
}

/**
 * The colleagues whom a turn is for: all whose words woke the agent, and whoever stands behind all that it does.
 * `readingFrom`: the lines after this one are being read now, also those that came since the work was claimed.
 */
export function colleaguesOfTurn(services: Services, work: TurnWork, readingFrom?: number): string[] {
  const { agent, split } = work;
  const people = split ? colleaguesBehind(services, split.parentRunId) : whoWoke(services, work, readingFrom);
  return withLeader(services, agent.id, people);
}

function withLeader(services: Pick<Services, 'agents'>, agentId: string, people: readonly string[]): string[] {
  return [...new Set([...people, ...leaderBehind(services, agentId)])].sort();
}

/** What the agent only reads along, such as colleagues' talk before the owner's line, is no order. */
function whoWoke(services: Services, work: TurnWork, readingFrom?: number): string[] {
  const { agent, conversationId: chatId, wakes } = work;
  const readSeq = chatId ? (readingFrom ?? readSeqOf(services, agent.id, chatId)) : 0;
  // Beside an order, quiet lines are only read along.
  const orders = wakes.filter((wake) => !isQuietLook(wake));
  const counting = orders.length > 0 ? orders : wakes;
  const behind = counting.flatMap((wake) => behindWake(services, wake, readSeq));
  const people = withoutPassedOn(services, behind, chatId, readSeq);
  return people.length > 0 ? people : strangersAlone(wakes.flatMap(({ wokenBy }) => wokenBy));
}

/** Whose matter a wake is: one for others gets a turn of its own. Nobody when it is the owner's. */
export function peopleOfWake(services: Pick<Services, 'db' | 'chats' | 'tasks'>, wake: Wake): string[] {
  const { agentId, conversationId: chatId } = wake;
  const readSeq = chatId ? readSeqOf(services, agentId, chatId) : 0;
  const behind = behindWake(services, wake);
  return withoutPassedOn(services, behind.length > 0 ? behind : strangersAlone(wake.wokenBy), chatId, readSeq);
}

/** What they said may have been read since, and still the owner has said nothing. */
function strangersAlone(words: readonly WokenBy[]): string[] {
  return words.every(({ id }) => isColleague(id)) ? [...new Set(words.map(({ id }) => id))].sort() : [];
}

/** Whether the turn is for the people of that wake: in one chat, each have turns of their own. */
export function isOfTurn(
  services: Pick<Services, 'db' | 'agents' | 'runs' | 'chats' | 'tasks'>,
  runId: string,
  wake: Wake,
): boolean {
  const people = withLeader(services, wake.agentId, peopleOfWake(services, wake));
  return wake.conversationId === undefined || isForSame(people, colleaguesBehind(services, runId));
}

/** What the owner passes on is only what their own words beside it are about. */
function withoutPassedOn(
  services: Pick<Services, 'chats'>,
  ids: readonly string[],
  chatId: string | undefined,
  readSeq: number,
) {
  const people = [...new Set(ids)].sort();
  const isAbout = chatId !== undefined && people.some(isPassedOnId) && hasOwnersWords(services, chatId, readSeq);
  return isAbout ? people.filter((id) => !isPassedOnId(id)) : people;
}

/** Words for one turn are no words for another that sees more, or less. */
export function belongToTurn(services: Services, runId: string, { person, colleagues }: Speakers): boolean {
  if (!person && colleagues.length === 0) return true;
  const people = colleaguesBehind(services, runId);
  const speakers = withLeader(services, services.runs.get(runId)?.agentId ?? '', colleagues);
  return isForSame(speakers, people);
}

/** Whether the owner has spoken while the agent works for somebody outside, whose turn their words cannot enter. */
export function holdsUpOwner(services: Services, { runId, work }: Turn, chatId: string): boolean {
  const people = colleaguesBehind(services, runId);
  if (people.length === 0 || !people.every(isOutsider)) return false;
  return hasOwnersWords(services, chatId, readSeqOf(services, work.agent.id, chatId));
}

function hasOwnersWords({ chats }: Pick<Services, 'chats'>, chatId: string, afterSeq: number): boolean {
  return chats.messages(chatId, { afterSeq }).some((line) => isWords(line) && isOwnersOwn(line));
}

export function behindWake(services: Pick<Services, 'db' | 'chats' | 'tasks'>, wake: Wake, readSeq = 0): string[] {
  const { wokenBy, taskId, conversationId, origin } = wake;
  const said = wokenBy.filter(({ id, seq = Infinity }) => isColleague(id) && seq > readSeq).map(({ id }) => id);
  if (origin && mailOriginKey(origin)) said.push(...sendersOf(origin));
  const isFromMail = [...said, ...wokenBy.map(({ id }) => id)].some(isMailSender);
  if (conversationId && !isFromMail) said.push(...mailboxesOfChat(services, conversationId));
  if (wokenBy.some(({ seq }) => seq !== undefined)) return said;
  const task = taskId ? services.tasks.repo.get(taskId) : undefined;
  if (task) return [...said, ...behindTask(task)];
  // Whatever happens in a chat that the owner is not in is its people's matter.
  const isOthers = conversationId !== undefined && !services.chats.isMember(conversationId, humanId);
  return isOthers ? [...said, ...othersIn(services, conversationId)] : said;
}

export function othersIn(services: Pick<Services, 'chats' | 'db'>, chatId: string): string[] {
  const members = services.chats.members(chatId).map(({ memberId }) => memberId);
  return [...members.filter(isColleague), ...mailboxesOfChat(services, chatId)];
}
