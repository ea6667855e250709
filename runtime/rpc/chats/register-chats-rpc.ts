import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { registerBlocksRpc } from '../blocks/register-blocks-rpc.ts';
import { registerExternalRpc } from '../external/register-external-rpc.ts';
import { addChatEndMethods } from './archive-chat.ts';
import { addChatMembers } from './chat-members.ts';
import { addChatReadMethods } from './chat-reads.ts';
import { addCreateChat } from './create-chat.ts';
import { addMarkRead } from './mark-read.ts';
import { addChangeMessageMethods } from './messages/change-message.ts';
import { addListMessages } from './messages/list-messages.ts';
import { addRetryMessage } from './messages/retry-message.ts';
import { addScheduleMessage } from './messages/schedule-message.ts';
import { addSendMessage } from './messages/send-message.ts';
import { addStopMessages } from './messages/stop-messages.ts';
import { addSearchChats } from './search-chats.ts';
import { addThreadMethods } from './threads.ts';
import { addUpdateChat } from './update-chat.ts';

export function registerChatsRpc(registry: RpcRegistry): void {
  addChatReadMethods(registry);
  addCreateChat(registry);
  addUpdateChat(registry);
  addThreadMethods(registry);
  addChatMembers(registry);
  addChatEndMethods(registry);
  addMarkRead(registry);
  addSearchChats(registry);
  registerMessagesRpc(registry);
  registerExternalRpc(registry);
  registerBlocksRpc(registry);
}

function registerMessagesRpc(registry: RpcRegistry): void {
  addListMessages(registry);
  addSendMessage(registry);
  addChangeMessageMethods(registry);
  addStopMessages(registry);
  addRetryMessage(registry);
  addScheduleMessage(registry);
}
