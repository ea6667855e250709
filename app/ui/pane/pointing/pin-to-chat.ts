import { chatOfSpace } from '../../../../common/records/side-tabs.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { addToMessage } from './add-to-message.ts';
import { type Pin, pinText } from './pin-text.ts';

interface PinTarget {
  chatId: string;
  /** A voice conversation hears of the pin at once; else it waits in the chat's unsent message. */
  via: 'realtime' | 'call' | 'draft';
}

/** The space's own chat, else one that is being spoken in, else the one on screen. */
export function pinTarget(
  space: string,
  { open, talking = [], realtime }: { open: string | null; talking?: readonly string[]; realtime?: string },
): PinTarget | undefined {
  const spoken = realtime === undefined ? talking : [...talking, realtime];
  const chatId = chatOfSpace(space) ?? spoken.find((id) => id === open) ?? spoken[0] ?? open;
  if (!chatId) return undefined;
  return { chatId, via: chatId === realtime ? 'realtime' : talking.includes(chatId) ? 'call' : 'draft' };
}

export function pinToChat(space: string, pin: Pin): void {
  // No voice conversation takes pins yet, so none is named here.
  const target = pinTarget(space, { open: currentChatId.peek() });
  if (target) addToMessage(target.chatId, pinText(pin));
  else showToast({ title: 'Open a chat to pin into' });
}
