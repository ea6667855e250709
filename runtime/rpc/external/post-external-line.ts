import {
  type Params,
  readId,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalId,
  readOptionalIdList,
  readOptionalObject,
  readOptionalString,
  readParams,
  readString,
  rejectParam,
  rejectUnknownParams,
} from '../../../common/fields/params.ts';
import type { Message } from '../../../common/records/message.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import { refuseArchived } from '../../org/chats/archiving.ts';
import { externalSendOnly, externalTrusted } from '../../org/external/external-agent-auth.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { externalChatView } from '../callers/chat-caller.ts';
import { requireExternal } from '../callers/require-live-caller.ts';
import { priorities, readAttachments } from '../chats/messages/line-params.ts';
import { checkLineRate, externalLimits } from './external-limits.ts';
import { senderMember } from './sender-member.ts';

const lineKeys = [
  'conversationId',
  'body',
  'attachments',
  'mentions',
  'replyTo',
  'clientId',
  'silent',
  'priority',
  'as',
];

/** An outside agent's `messages.send`; the one method an automatic sender may call. */
export function postExternalLine(raw: unknown, context: RpcContext): Message {
  const { services } = context;
  const scope = requireExternal(context);
  const caller = externalChatView(services, scope);
  const params = readParams(raw);
  rejectUnknownParams(params, lineKeys);
  const { chat } = caller.reads(readId(params, 'conversationId'));
  refuseArchived(chat);
  const content = readContent(services, chat.id, params);
  const { silent, important, sender } = readVoice(services, scope, params);

  // A repeated line is answered before the rate is looked at: its sender only lost the first answer.
  const givenId = readOptionalString(params, 'clientId', { max: 100 });
  const clientId = givenId && `ext:${scope.tokenId}:${givenId}`;
  const sent = clientId ? services.chats.messageStore.sent(chat.id, clientId) : undefined;
  if (sent) return caller.message(sent);
  checkLineRate(services, scope);

  // A new sender joins only together with its line, or refused lines could add members past every limit.
  const line = services.db.tx(() =>
    services.chats.send({
      conversationId: chat.id,
      authorId: sender ? senderMember(services, scope, sender) : scope.memberId,
      authorKind: 'external',
      ...content,
      mentions: readOptionalIdList(params, 'mentions', 20),
      clientId,
      priority: important && !silent ? 'important' : 'normal',
      silent,
      meta: { via: 'bridge', bridge: { kind: 'api', ...(important && { trusted: true }) } },
    }),
  );
  return caller.message(line);
}

function readContent(services: Services, chatId: string, params: Params) {
  const body = readString(params, 'body', { max: externalLimits.bodyLength, multiline: true, allowEmpty: true });
  const attachments = readAttachments(services, params, { max: externalLimits.attachments, fromStore: true });
  if (!body.trim() && attachments.length === 0) rejectParam('body', 'text or an attachment');
  const replyTo = readOptionalId(params, 'replyTo');
  if (replyTo && services.chats.message(replyTo)?.conversationId !== chatId)
    rejectParam('replyTo', 'a message of this chat');
  return { body, attachments, replyTo };
}

/** How loud the line is and who says it, as far as the token allows. */
function readVoice(services: Services, scope: ExternalScope, params: Params) {
  const silent = readOptionalBoolean(params, 'silent') === true;
  const important = readOptionalEnum(params, 'priority', priorities) === 'important';
  if (important && !externalTrusted(services, scope)) {
    rejectParam('priority', "'normal' (important messages need a connector the person marked trusted)");
  }
  const sender = readOptionalObject(params, 'as');
  if (sender && externalSendOnly(services, scope))
    rejectParam('as', 'nothing (an automatic sender posts only as itself)');
  if (sender && important) {
    const expected = "'normal' for a sender behind the connector (only the connector itself posts important messages)";
    rejectParam('priority', expected);
  }
  return { silent, important, sender };
}
