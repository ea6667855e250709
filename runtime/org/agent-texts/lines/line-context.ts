import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { lookUp } from '../look-up.ts';

/** Who reads, and when. Made anew for each reading, since it remembers titles. */
export interface LineContext {
  services: Services;
  /** Empty when no agent reads. */
  agentId: string;
  humanName: string;
  zone: string;
  now: number;
  chatTitles: Map<string, string>;
  /** Whether the reader was shown that message before, and may know it in an older wording. */
  knows?(messageId: string): boolean;
  /** Why its reader is not told what that line says; nothing where they are. */
  withheld?(line: Message): string | undefined;
  /** Whether these words are for another turn than the reader's. */
  isApart?(line: Message): boolean;
}

/** The messages that are read together, by id. */
export type Batch = ReadonlyMap<string, Message>;

export const unnamedOwner = 'CEO';

export function lineContext(services: Services, agentId = '', reader?: TurnReader): LineContext {
  const humanName = lookUp(services, () => services.people.ownerName()) ?? unnamedOwner;
  const context = { services, agentId, humanName, zone: personZone(services), now: services.clock.now() };
  return { ...context, chatTitles: new Map(), withheld: reader && ((line) => whyWithheld(reader, line)) };
}

function whyWithheld(reader: TurnReader, line: Message): string | undefined {
  if (reader.isKeptHome(line)) return 'said to a model at home alone';
  return reader.isForPeople(line) ? undefined : 'words that not everybody here may read';
}

/** The message that a line quotes. One of another chat stays hidden: the reader may not be in that chat. */
export function referredMessage(
  { services, withheld }: LineContext,
  from: Message,
  id: string,
  batch: Batch,
): Message | undefined {
  const found = batch.get(id) ?? lookUp(services, () => services.chats.message(id));
  if (found?.conversationId !== from.conversationId) return undefined;
  const why = withheld?.(found);
  return why ? { ...found, body: why, attachments: [] } : found;
}
