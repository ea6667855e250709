import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';

export function messageAt(services: Services, chatId: string, seq: number): Message | undefined {
  const found = firstFrom(services, chatId, seq);
  return found?.seq === seq ? found : undefined;
}

/** By halving: numbers rise with time, though some are missing. */
export function firstAtOrAfter(services: Services, chatId: string, at: number): Message | undefined {
  const [newest] = services.chats.messages(chatId, { limit: 1 });
  if (!newest || newest.createdAt < at) return undefined;
  let [low, high] = [1, newest.seq];
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    const found = firstFrom(services, chatId, middle);
    if (found && found.createdAt >= at) high = middle;
    else low = (found?.seq ?? middle) + 1;
  }
  return firstFrom(services, chatId, low);
}

function firstFrom({ chats }: Services, chatId: string, seq: number): Message | undefined {
  return chats.messages(chatId, { afterSeq: seq - 1, limit: 1 })[0];
}
