import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';

export function readSeqOf({ chats }: Services, agentId: string, chatId: string): number {
  return chats.conversationStore.member(chatId, agentId)?.readSeq ?? 0;
}

/** Something that somebody else has said, and has finished saying. */
export function isNewsFor(agentId: string, line: Message): boolean {
  return line.authorId !== agentId && line.kind !== 'status' && line.state !== 'streaming';
}
