// What the calls page does with a chat.
import { maxChatTitle } from '../../../../common/written-limits.ts';
import { askText } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { getChat } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { messageJump } from '../../foundation/page-signals.ts';
import { navigate } from '../../foundation/routes/router.ts';
import { startCall } from '../state/start-call.ts';

/** Opens the chat beside the calls, at one of its lines when that is given. */
export function openCall(conversationId: string, messageId?: string): void {
  if (messageId) messageJump.value = { conversationId, messageId };
  navigate({ view: 'calls', chat: conversationId });
}

export async function callAgain(conversationId: string): Promise<void> {
  await runOrNotify(() => startCall({ conversationId }), 'Call not started');
}

export async function createRoom(): Promise<void> {
  const title = await askText({
    title: 'New room',
    label: 'Room name',
    maxChars: maxChatTitle,
    confirmLabel: 'Create',
  });
  if (!title) return;
  await runOrNotify(async () => {
    const { id } = await rpc.call('chats.create', { title, agentIds: [], room: true });
    await getChat(id).catch(() => undefined);
    openCall(id);
  }, 'Room could not be created');
}
