// Lines that different people said may wait for an agent in one chat. A turn takes those of the people whom it is for, and
// leaves the others to turns of theirs, whose wakes wait: nobody's order is done with less than their rights, or with more.
import { isPassedOnId } from '../../../common/chats/external-ids.ts';
import { ownerEntryId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { isNewsFor, unreadTest } from '../../org/agent-texts/unread.ts';
import { addressedSeqs } from '../../org/delivery/addressed-marks.ts';
import { isMeantFor } from '../../org/delivery/meant-for.ts';
import { isQuietLine, isQuietLineFor, isQuietLook } from '../../org/delivery/quiet/quiet-lines.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { colleagueReadsFrom } from '../../visibility/chat-access.ts';
import { isColleague } from '../../visibility/colleague-ids.ts';
import { outsiderReadsFrom } from '../../visibility/outsider-access.ts';
import type { WokenBy } from '../../visibility/whose-words.ts';
import { behindWake, speakersOf } from './speakers.ts';

/** The wake of an older line has got lost. */
const lateMs = dayMs;

/** Of these lines, what belongs to other turns of the agent than that with these wakes. */
export function linesForOthers(
  services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'pcs' | 'wakes' | 'runs' | 'chats' | 'tasks'>,
  agentId: string,
  chatId: string,
  own: readonly Wake[],
  lines: readonly Message[],
): Message[] {
  const isOwn = ({ id }: Wake) => own.some((wake) => wake.id === id);
  // Beside an order, quiet lines are only read along.
  const isAlong = (wake: Wake) => isQuietLook(wake) && !own.every(isQuietLook);
  const others = services.wakes
    .waiting([agentId])
    .filter((wake) => wake.conversationId === chatId && !isOwn(wake) && !isAlong(wake))
    .flatMap(({ wokenBy }) => wokenBy);
  const isLate = lateTest(services, agentId, chatId);
  if (others.length === 0 && !isLate && !lines.some(isQuietLine)) return [];
  const words = own.flatMap((wake) => wordsWith(services, wake));
  const cameAt = Math.max(0, ...words.map(({ id }) => cameWhen(services, id, chatId)));
  // No wake waits for a quiet line, and a turn for somebody who came later, or reads nothing here, is not told of it.
  const isQuietBefore = (line: Message) => line.createdAt < cameAt && isQuietLineFor(services, agentId, line);
  // Of the owner's lines, the first alone is named.
  const named = (seq: number) =>
    others.filter((one) => one.seq !== undefined && (!isColleague(one.id) || one.seq >= seq));
  const isUnread = unreadTest(services, agentId, chatId);
  return lines.filter((line) => {
    if (!isNewsFor(agentId, line) || !isUnread(line)) return false;
    const { colleagues } = speakersOf(services, agentId, [line]);
    if (isQuietBefore(line)) return colleagues.length === 0 || !areOf(words, colleagues);
    return !areOf(words, colleagues) && (areOf(named(line.seq), colleagues) || isLate?.(line) === true);
  });
}

/** From when somebody reads the chat, as the turns for them do. In a task's room these read all. */
function cameWhen({ db, tasks }: Pick<Services, 'db' | 'tasks'>, id: string, chatId: string): number {
  // Beside the owner's own line, what they pass on makes the turn nobody else's.
  if (!isColleague(id) || isPassedOnId(id) || id === ownerEntryId || tasks.repo.get(chatId)) return 0;
  return colleagueReadsFrom(db, id, chatId) ?? outsiderReadsFrom(db, id, chatId) ?? Infinity;
}

/** Which lines came from another PC before the wake that it sends for them. Nothing where no other PC does. */
function lateTest(
  services: Pick<Services, 'clock' | 'log' | 'kv' | 'pcs' | 'chats'>,
  agentId: string,
  chatId: string,
): ((line: Message) => boolean) | undefined {
  const { pcs, chats, clock } = services;
  if (pcs.own().length === 0) return undefined;
  const members = chats.members(chatId);
  const addressed = addressedSeqs(services, agentId, chatId);
  return (line) =>
    line.authorKind === 'human' &&
    !line.silent &&
    !addressed.has(line.seq) &&
    line.createdAt > clock.now() - lateMs &&
    isMeantFor(agentId, members, line);
}

/** A wake of the owner's on a colleague's task is for the colleague, but a line of the owner's there is their own. */
function wordsWith(services: Pick<Services, 'db' | 'chats' | 'tasks'>, wake: Wake): WokenBy[] {
  const people = behindWake(services, wake);
  const owners = wake.wokenBy.filter(({ id, seq }) => !isColleague(id) && (people.length === 0 || seq !== undefined));
  return [...people.map((id) => ({ id })), ...owners];
}

/** Whether these are words of the people by whom, or for whom, a line was said. Nobody when it is the owner's. */
export function areOf(words: readonly WokenBy[], people: readonly string[]): boolean {
  if (people.length === 0) return words.some(({ id }) => !isColleague(id));
  return people.every((person) => words.some(({ id }) => id === person));
}
