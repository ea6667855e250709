import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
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
  /** Whether these words are for another turn than the reader's. */
  isApart?(line: Message): boolean;
}

/** The messages that are read together, by id. */
export type Batch = ReadonlyMap<string, Message>;

export const unnamedOwner = 'CEO';

export function lineContext(services: Services, agentId = ''): LineContext {
  const humanName = lookUp(services, () => services.people.ownerName()) ?? unnamedOwner;
  return { services, agentId, humanName, zone: personZone(services), now: services.clock.now(), chatTitles: new Map() };
}

/** The message that a line refers to. One of another chat stays hidden: the reader may not be in that chat. */
export function referredMessage(
  { services }: LineContext,
  from: Message,
  id: string,
  batch: Batch,
): Message | undefined {
  const found = batch.get(id) ?? lookUp(services, () => services.chats.message(id));
  return found?.conversationId === from.conversationId ? found : undefined;
}
