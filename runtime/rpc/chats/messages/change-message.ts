import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { type Params, readId, readString } from '../../../../common/fields/params.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { callingAgentId } from '../../../../common/rpc.ts';
import { captureSecretsOnPost } from '../../../security/capture-on-post.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import type { Services } from '../../../services.ts';
import type { ChatCallerView } from '../../callers/chat-caller.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import { is, takes } from '../../schema.ts';
import { maxBodyLength } from './line-params.ts';

const editParams = takes("Changes the text of one's own line.", { id: is.id, body: is.text(maxBodyLength) }, [
  'id',
  'body',
]);
const deleteParams = takes('Deletes a line.', { id: is.id }, ['id']);

export function addChangeMessageMethods(registry: RpcRegistry): void {
  const edit = captureSecretsOnPost(chatOfOwnersLine, editMessage);
  registry.add('messages.edit', { agent: 'open', person: 'member', params: editParams }, edit);

  registry.add('messages.delete', { agent: 'open', person: 'member', params: deleteParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const id = readId(params);
    checkMessageEditRights(context, caller, id);
    context.services.chats.removeMessage(id, actorOf(context, caller));
    return { ok: true };
  });
}

function editMessage(params: Params, context: RpcContext): Message {
  const caller = chatCallerOf(context);
  const id = readId(params);
  const body = readString(params, 'body', { max: maxBodyLength, multiline: true });
  checkMessageEditRights(context, caller, id);
  return caller.message(context.services.chats.edit(id, body, actorOf(context, caller)));
}

function chatOfOwnersLine(params: Params, { chats }: Services): string | undefined {
  const line = chats.message(readId(params));
  return line?.authorId === humanId && isPersonTextLine(line) ? line.conversationId : undefined;
}

/** An agent acts as itself, or it could rewrite the person's words. */
function actorOf({ scope }: RpcContext, caller: ChatCallerView): string {
  return callingAgentId(scope) ?? caller.id;
}

function checkMessageEditRights(
  { services: { chats }, scope }: RpcContext,
  caller: ChatCallerView,
  messageId: string,
): void {
  const line = chats.requireMessage(messageId);
  const refuse = (message: string) => {
    throw new OstrelError('forbidden', message, { details: { messageId } });
  };
  if (caller.person) {
    const access = caller.access(line.conversationId);
    if (!access?.member || line.createdAt < access.from) throwNotFound('Message', { messageId });
    if (line.authorId !== caller.id || line.kind !== 'text') refuse('Only your own messages can be changed.');
  } else if (isPersonId(line.authorId)) {
    refuse('Only the person who wrote this message can change it.');
  } else if (scope.kind === 'device' && line.authorId !== humanId) {
    refuse('Only your own messages can be changed from this device.');
  }
}
