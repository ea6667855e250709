import { newId } from '../../../../common/ids.ts';
import { chatOfSpace } from '../../../../common/records/side-tabs.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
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

export async function pinToChat(space: string, pin: Pin): Promise<void> {
  const talking = voiceConversations.peek().map(({ conversationId }) => conversationId);
  const target = pinTarget(space, { open: currentChatId.peek(), talking, realtime: liveConversation.peek() });
  if (!target) {
    showToast({ title: 'Open a chat to pin into' });
    return;
  }
  const { chatId: conversationId, via } = target;
  const body = pinText(pin);
  if (via === 'realtime') {
    const send = () => rpc.call('messages.send', { conversationId, body, clientId: newId('req') });
    await runOrNotify(send, 'Pin not sent');
    return;
  }
  const talk = () => import('../../voice/talk/free/talk-window.ts');
  const isSaid = via === 'call' && (await talk()).addToVoiceConversation(conversationId, body);
  if (!isSaid) addToMessage(conversationId, body);
}
