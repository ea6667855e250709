import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { humanId, isHumanId } from '../../../../common/ids.ts';
import { callingAgentId } from '../../../../common/rpc.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { Services } from '../../../services.ts';
import { whyQuestionStays } from '../../../tasks/asks/answered-question.ts';
import { readsTime } from '../../../visibility/chat-access.ts';
import type { ChatCallerView } from '../../callers/chat-caller.ts';
import { chatCallerOf } from '../../callers/chat-caller.ts';
import type { Handler } from '../../registrar.ts';
import { captureSecretsOnPost } from './capture-secrets-on-post.ts';

export const editMessage = captureSecretsOnPost<'messages.edit'>(chatOfOwnLine, (params, context) => {
  const caller = chatCallerOf(context);
  const { id, body } = params;
  checkMessageEditRights(context, caller, id);
  const { services, scope } = context;
  const why = callingAgentId(scope) && whyQuestionStays(services, services.chats.requireMessage(id), body);
  if (why) throw new OstrelError('conflict', why, { details: { messageId: id } });
  return caller.message(services.chats.edit(id, body, actorOf(context, caller)));
});

export const deleteMessage: Handler<'messages.delete'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { id } = params;
  checkMessageEditRights(context, caller, id);
  context.services.chats.removeMessage(id, actorOf(context, caller));
  return { ok: true };
};

function chatOfOwnLine({ id }: { id: string }, { chats, pcs }: Services): string | undefined {
  const line = chats.message(id);
  const isOwn = line && [humanId, pcs.person()].includes(line.authorId);
  return isOwn && isPersonTextLine(line) ? line.conversationId : undefined;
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
  if (caller.colleague) {
    const access = caller.access(line.conversationId);
    if (!access?.member || !readsTime(access, line.createdAt)) throwNotFound('Message', { messageId });
    if (line.authorId !== caller.id || line.kind !== 'text') refuse('Only your own messages can be changed.');
  } else if (isHumanId(line.authorId) && line.authorId !== caller.id) {
    refuse('Only the person who wrote this message can change it.');
  } else if (scope.kind === 'device' && line.authorId !== humanId) {
    refuse('Only your own messages can be changed from this device.');
  }
}
