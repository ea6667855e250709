// An agent that works for somebody else may ask the owner in their chat, and the owner's "yes" is theirs, but what it agrees
// to is not. So their turn keeps which line they answered, and whatever it begins does too.
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';
import { wasTold } from '../../sync/members/told-lines.ts';
import { isColleague } from '../../visibility/colleague-ids.ts';
import { speakersOf } from './speakers.ts';

const answers = 'Answers';
const linesLookedAt = 20;

/**
 * The lines of turns for others that stand behind this one. The owner answers the one they reply to, or the last that they
 * were told. An agent passes on what its own turn answers.
 */
export function answeredBy(services: Services, line: Message): string[] {
  if (line.authorKind === 'agent') return line.runId ? answeredIn(services, line.runId) : [];
  if (!isOwners(line)) return [];
  const { chats } = services;
  const before = chats.messages(line.conversationId, { beforeSeq: line.seq, limit: linesLookedAt });
  const told = line.replyTo ? chats.message(line.replyTo) : lastTold(before);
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
  const asked = isOwners(last) ? answeredBy(services, last).flatMap((id) => services.chats.message(id) ?? []) : [last];
  return asked.flatMap((line) => peopleBehind(services, line));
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

/** Whose wish a turn's step may be, besides the owner's, and what the owner themselves has said since they were asked. */
export function answeredWish(services: Services, runId: string): { people: string[]; ownWords: string } | undefined {
  const ids = answeredIn(services, runId);
  if (ids.length === 0) return undefined;
  const lines = ids.flatMap((id) => services.chats.message(id) ?? []);
  const since = lines.flatMap(({ conversationId, seq }) => services.chats.messages(conversationId, { afterSeq: seq }));
  return {
    people: [...new Set(lines.flatMap((line) => peopleBehind(services, line)))],
    ownWords: since.flatMap((line) => (isByOwner(services, line) ? line.body : [])).join('\n'),
  };
}

function lastTold(lines: readonly Message[]): Message | undefined {
  return lines.findLast((line) => isSaid(line) && !isOwners(line));
}

function askedBy(services: Services, told: Message | undefined): string[] {
  return told?.authorKind === 'agent' && peopleBehind(services, told).length > 0 ? [told.id] : [];
}

function isSaid({ kind, authorKind }: Message): boolean {
  return kind !== 'status' && authorKind !== 'system';
}

function peopleBehind(services: Services, line: Message): string[] {
  return speakersOf(services, '', [line]).colleagues.filter(isColleague);
}

/** Whether the owner wrote the words, too. */
function isByOwner(services: Services, line: Message): boolean {
  return isOwners(line) && !line.meta.answer?.byApp && !wasTold(services, [line]);
}

function isOwners({ authorId, meta }: Message): boolean {
  return authorId === humanId && meta.via !== 'script';
}
