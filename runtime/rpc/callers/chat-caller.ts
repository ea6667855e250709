import { humanId } from '../../../common/ids.ts';
import type { ChatSummary, Conversation, Member } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { idForPerson, idFromPerson } from '../../sync/visibility/person-ids.ts';
import { personCallerOf } from './person-caller.ts';

export interface ChatAccess {
  chat: Conversation;
  /** A colleague's own row, while they are a member. */
  member?: Member;
  /** Lines created before this time are hidden from the caller. */
  from: number;
}

/** Who calls, and how ids are spelled for them. Made afresh for each call. */
export interface ChatCallerView {
  /** The owner's devices, agents and scripts all have the owner's view. */
  kind: 'owner' | 'person';
  /** The caller's member id. */
  id: string;
  person?: Person;
  /** From the caller's spelling into the system's. */
  real(id: string): string;
  view(id: string): string;
  /** Nothing for a chat that is missing or hidden from the caller. */
  access(chatId: string): ChatAccess | undefined;
  /** The same, but refuses. */
  reads(chatId: string): ChatAccess;
  message(line: Message): Message;
  summary(chat: ChatSummary): ChatSummary;
}

export function chatCallerOf(context: RpcContext): ChatCallerView {
  if (context.scope.kind === 'external') refuseNotBuilt("outside agents' view of chats");
  const person = personCallerOf(context);
  if (!person) return ownerChatView(context);
  const refuse = () => refuseNotBuilt("colleagues' view of chats");
  return {
    kind: 'person',
    id: person.id,
    person,
    real: (id) => idFromPerson(person.id, id),
    view: (id) => idForPerson(person.id, id),
    access: refuse,
    reads: refuse,
    message: refuse,
    summary: refuse,
  };
}

function ownerChatView({ services: { chats } }: RpcContext): ChatCallerView {
  return {
    kind: 'owner',
    id: humanId,
    real: unchanged,
    view: unchanged,
    access(chatId) {
      const chat = chats.get(chatId);
      return chat && { chat, from: 0 };
    },
    reads: (chatId) => ({ chat: chats.require(chatId), from: 0 }),
    message: unchanged,
    summary: unchanged,
  };
}

function unchanged<T>(value: T): T {
  return value;
}
