import type { Services } from '../services.ts';
import { isColleague, isMailSender } from './colleague-ids.ts';
import { type Note, noteOpener } from './colleague-memory.ts';
import { type ColleagueTurnNeeds, ColleagueView } from './colleague-turn.ts';

const notForAll = 'not everybody in this chat may know it';

/**
 * What an agent is told of a note before it speaks in a chat: a turn opens whatever its own people may know, and in a group
 * others read the answer, too. Nothing where nobody else reads.
 */
export function notForAllHere(
  services: ColleagueTurnNeeds,
  { runId }: { runId?: string },
): ((note: Note | undefined) => string) | undefined {
  const run = runId ? services.runs.get(runId) : undefined;
  const readers = run?.conversationId ? othersReading(services, run.conversationId) : [];
  if (!run || readers.length === 0) return undefined;
  const isForAll = noteOpener(services, new ColleagueView(services, readers, run));
  return (note) => (!note || isForAll(note) ? '' : notForAll);
}

function othersReading({ chats }: Pick<Services, 'chats'>, chatId: string): string[] {
  const ids = chats.members(chatId).map(({ memberId }) => memberId);
  // What is said in a mailbox's chat is sent to nobody.
  return ids.filter((id) => isColleague(id) && !isMailSender(id));
}
