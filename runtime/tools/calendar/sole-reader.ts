import { humanId } from '../../../common/ids.ts';
import { BridgeStore } from '../../org/bridges/bridge-store.ts';
import { contextChatId } from '../chat-context.ts';
import type { ToolContext } from '../tool-context.ts';

/** The one person who reads what the agent says in this turn; nobody when others may read it too. */
export function soleReader(context: ToolContext): string | undefined {
  const { chats, db } = context.services;
  const chatId = contextChatId(context);
  if (!chatId) return humanId;
  const others = chats.members(chatId).filter(({ kind, memberId }) => kind !== 'agent' && memberId !== humanId);
  return others.length > 0 || new BridgeStore(db).list(chatId).length > 0 ? undefined : humanId;
}
