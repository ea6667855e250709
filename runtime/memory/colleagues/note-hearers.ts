// Who may hear of a note: whoever could read all that it came from, or could hear it from the owner, who shared it.
import type { Message } from '../../../common/records/message.ts';
import { handMark, isAddedTo, mostMarks, openMarks, ownersMark, readMark } from '../../../common/records/note-marks.ts';
import type { Services } from '../../services.ts';
import { othersIn } from '../../turns/input/speakers.ts';
import { type ColleagueView, colleaguesBehind } from '../../visibility/colleague-turn.ts';

/** Tells by its marks whether all for whom the turn is may hear of a note. */
export function noteHearer(
  services: Pick<Services, 'db' | 'runs' | 'chats'>,
  view: ColleagueView,
): (marks: readonly string[]) => boolean {
  // A search asks about thousands of notes, from a few chats.
  const known = new Map<string, boolean>();
  const isOpen = (mark: string) => {
    const open = known.get(mark) ?? opens(services, view, mark);
    known.set(mark, open);
    return open;
  };
  return (marks) => openMarks(marks).every(isOpen);
}

function opens(services: Pick<Services, 'db' | 'runs' | 'chats'>, view: ColleagueView, mark: string): boolean {
  const { kind, id, people } = readMark(mark);
  const are = (known: readonly string[]) => view.standing.every((reader) => known.includes(reader));
  if (kind === 'for') return are(people);
  if (kind === 'message') {
    const line = services.chats.message(id);
    return line !== undefined && view.reads(line);
  }
  const old = oldOrigin(services, mark);
  if (!old) return false;
  const isTheirs = old.chatId !== undefined && view.readsFrom(old.chatId) !== undefined;
  return isTheirs || (old.people.length > 0 ? are(old.people) : isOwnersAlone(services, old.chatId));
}

/**
 * Whether the owner has to say who may hear of the note: nobody knows who wrote it, an older version let colleagues' turns
 * read it, or something of theirs came into one that they had shared.
 */
export function waitsForOwner(services: Pick<Services, 'db' | 'runs' | 'chats'>, marks: readonly string[]): boolean {
  const isAdded = isAddedTo(marks);
  return openMarks(marks).some((mark) => asksOwner(services, mark) || (isAdded && isOwnersAffair(services, mark)));
}

/** A mark that the owner's answer takes away. */
export function asksOwner(services: Pick<Services, 'db' | 'runs' | 'chats'>, mark: string): boolean {
  const old = oldOrigin(services, mark);
  return mark === handMark || (old !== undefined && old.people.length === 0 && isOwnersAlone(services, old.chatId));
}

function isOwnersAffair(services: Pick<Services, 'db' | 'chats'>, mark: string): boolean {
  const line = services.chats.message(readMark(mark).id);
  return mark === ownersMark || (line !== undefined && isOwnersAlone(services, line.conversationId));
}

/** A note may be from hundreds of lines. Of each chat the oldest stays, which the fewest read, and all that are deleted. */
export function withoutNewerLines({ chats }: Pick<Services, 'chats'>, marks: string[]): string[] {
  if (marks.length <= mostMarks) return marks;
  const lines = new Map(marks.map((mark) => [mark, chats.message(readMark(mark).id)]));
  const isOldest = (line: Message) =>
    [...lines.values()].every((one) => one?.conversationId !== line.conversationId || one.createdAt >= line.createdAt);
  return marks.filter((mark) => {
    const line = lines.get(mark);
    return !line || isOldest(line);
  });
}

/** Of a mark that an older version's source stands for. */
function oldOrigin(services: Pick<Services, 'runs'>, mark: string): { chatId?: string; people: string[] } | undefined {
  const { kind, id } = readMark(mark);
  if (kind === 'chat') return { chatId: id, people: [] };
  if (kind === 'run') return { chatId: services.runs.get(id)?.conversationId, people: colleaguesBehind(services, id) };
  return kind === 'unknown' ? { people: [] } : undefined;
}

/** What was said nowhere was found out for the owner. */
function isOwnersAlone(services: Pick<Services, 'db' | 'chats'>, chatId: string | undefined): boolean {
  return chatId === undefined || othersIn(services, chatId).length === 0;
}
