import type { Conversation } from '../../../common/records/conversation.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { type Params, readIdList, readOptionalId, readOptionalIdList, readOptionalString } from '../params.ts';
import { is, orNull, takesOnly } from '../schema.ts';
import { maxBodyLength } from './messages/line-params.ts';

const createParams = takesOnly(
  'Starts a chat with agents and colleagues, and posts its first line when one is given.',
  {
    title: orNull(is.text(120)),
    room: orNull({ enum: [true] }),
    agentIds: is.list(is.text(), 50),
    spaceId: orNull(is.id),
    firstMessage: orNull(is.text()),
    people: orNull(is.list(is.text(), 50)),
  },
);

export function addCreateChat(registry: RpcRegistry): void {
  registry.add('chats.create', { agent: 'open', person: 'member', params: createParams }, createChat);
}

function createChat(params: Params, context: RpcContext): Conversation {
  const caller = chatCallerOf(context);
  if (caller.person) refuseNotBuilt("a colleague's new chat");
  const { chats } = context.services;
  const input = {
    agentIds: readIdList(params, 'agentIds', 50),
    spaceId: readOptionalId(params, 'spaceId'),
    people: readOptionalIdList(params, 'people', 50),
    title: readOptionalString(params, 'title', { max: 120, allowEmpty: true }),
    settings: params.room === true ? { room: true } : {},
  };
  const body = readOptionalString(params, 'firstMessage', { max: maxBodyLength, multiline: true, allowEmpty: true });

  const { id } = chats.create({ ...input, createdBy: caller.id });
  if (body?.trim()) chats.send({ conversationId: id, authorId: caller.id, body });
  rememberLastChat(context, id);
  return chats.require(id);
}
