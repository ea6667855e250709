import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import { directChat } from '../direct-chat.ts';
import { postPersonLine } from './post-person-line.ts';

export function registerPersonChatRpc(registry: RpcRegistry): void {
  registry.addPerson('chats.direct', directChat);
  registry.addPerson('messages.send', postPersonLine);
}
