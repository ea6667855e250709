import { externalSafeName } from '../../../common/chats/external-ids.ts';
import { storedLevel } from '../../../common/chats/line-levels.ts';
import { OstrelError } from '../../../common/errors.ts';
import { type ReadOf, readFields, sentOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { type Params, readString, rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { systemId } from '../../../common/ids.ts';
import { messageMethods } from '../../../common/methods/messages.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { nameShownTo } from '../../media/media-query.ts';
import { cleanFileName } from '../../media/store/clean-file-name.ts';
import { refuseArchived } from '../../org/chats/archiving.ts';
import { connectorPrefix } from '../../org/external/connector-prefix.ts';
import { externalSendOnly, externalTrusted } from '../../org/external/external-agent-auth.ts';
import type { Services } from '../../services.ts';
import { externalChatView } from '../callers/chat-caller.ts';
import { requireExternal } from '../callers/who-calls.ts';
import { checkReplyTo } from '../chats/messages/agent-line.ts';
import { readAttachments } from '../chats/messages/line-params.ts';
import type { Handler } from '../registrar.ts';
import { checkLineRate, externalLimits, uploadedName } from './external-limits.ts';

const sendFields = messageMethods['messages.send'].fields;

const lineFields = {
  conversationId: sendFields.conversationId,
  body: is.lines(externalLimits.bodyLength, { allowEmpty: true }),
  attachments: sendFields.attachments,
  mentions: is.ids(20).maybe(),
  replyTo: sendFields.replyTo,
  clientId: sendFields.clientId,
  silent: sendFields.silent,
  priority: sendFields.priority,
  as: is.object().maybe(),
};

type LineParams = ReadOf<typeof lineFields>;

/** The one method that an automatic sender may call. */
export const postExternalLine: Handler<'messages.send'> = async (given, context) => {
  const { services } = context;
  const scope = requireExternal(context);
  const caller = externalChatView(services, scope);
  rejectUnknownParams(sentOf(given), Object.keys(lineFields));
  const params = readFields(lineFields, sentOf(given));
  const { chat } = caller.reads(params.conversationId);
  refuseArchived(chat);
  const { silent, level, sender } = readVoice(services, scope, params);
  const content = await readContent(services, scope, params);
  // It may have been removed meanwhile.
  requireExternal(context);

  // A repeated line is answered before the rate is looked at: its sender only lost the first answer.
  const clientId = params.clientId && `ext:${scope.tokenId}:${params.clientId}`;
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
      mentions: params.mentions,
      clientId,
      ...storedLevel(silent ? 'silent' : level),
      meta: { via: 'bridge', bridge: { kind: 'api', ...(level === 'important' && { trusted: true }) } },
    }),
  );
  return caller.message(line);
};

async function readContent(services: Services, scope: ExternalScope, params: LineParams) {
  const { body } = params;
  const { conversationId: chatId, memberId, tokenId } = scope;
  const attachments = await readAttachments(services, chatId, params.attachments, {
    max: externalLimits.attachments,
    fromStore: true,
    fileOf(fileId) {
      const file = services.files.get(fileId);
      const name = uploadedName(services, tokenId, fileId) ?? nameShownTo(services.db, fileId, memberId, chatId);
      return file && { ...file, name: name ?? cleanFileName() };
    },
  });
  if (!body.trim() && attachments.length === 0) rejectParam('body', 'text or an attachment');
  const { replyTo } = params;
  checkReplyTo(services, chatId, replyTo);
  return { body, attachments, replyTo };
}

/** How loud the line is and who says it, as far as the token allows. */
function readVoice(services: Services, scope: ExternalScope, params: LineParams) {
  const { silent = false, priority: level = 'normal' } = params;
  const important = level === 'important';
  if (important && !externalTrusted(services, scope)) {
    rejectParam('priority', "'normal' (important messages need a connector the person marked trusted)");
  }
  const sender = params.as;
  if (sender && externalSendOnly(services, scope))
    rejectParam('as', 'nothing (an automatic sender posts only as itself)');
  if (sender && important) {
    const expected = "'normal' for a sender behind the connector (only the connector itself posts important messages)";
    rejectParam('priority', expected);
  }
  return { silent, level, sender };
}

/** The member id of a sender behind a connector, who joins with their first line and is known by their key alone. */
function senderMember({ chats }: Services, { conversationId, memberId }: ExternalScope, sender: Params): string {
  rejectUnknownParams(sender, ['key', 'name'], 'as');
  const key = readString(sender, 'key', { max: 64 });
  if (!/^[\w.@+-]+$/.test(key)) rejectParam('as.key', 'letters, digits and . _ @ + - only');

  const prefix = `${connectorPrefix(memberId)}${sha256Hex(key).slice(0, 16)}:`;
  const known = chats.conversationStore.members(conversationId, true).filter((it) => it.memberId.startsWith(prefix));
  const current = known.find(({ leftAt }) => leftAt === undefined);
  if (current) return current.memberId;
  if (known.length > 0) {
    const details = { reason: 'removed', key };
    throw new OstrelError('forbidden', 'The person removed this sender from the chat.', { details });
  }

  const id = prefix + externalSafeName(readString(sender, 'name', { max: 200 }), 'Sender');
  chats.setMembers(conversationId, { add: [id] }, systemId);
  return id;
}
