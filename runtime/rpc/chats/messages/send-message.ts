import { dropUndefined } from '../../../../common/columns.ts';
import { readSpeechParam } from '../../../../common/dictation/spoken-line.ts';
import {
  type Params,
  readId,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalId,
  readOptionalMemberIds,
  readOptionalString,
  readString,
  rejectParam,
} from '../../../../common/fields/params.ts';
import { humanId } from '../../../../common/ids.ts';
import { effortLevels } from '../../../../common/models/effort-levels.ts';
import type { Message } from '../../../../common/records/message.ts';
import { callingAgentId } from '../../../../common/rpc.ts';
import type { NewLine } from '../../../org/chats/lines/send-line.ts';
import { captureSecretsOnPost } from '../../../security/capture-on-post.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../../server/rpc/rpc-registry.ts';
import type { Services } from '../../../services.ts';
import { rememberLastChat } from '../../callers/last-chat.ts';
import { is, nullable, takesOnly } from '../../schema.ts';
import { readChatSecretIds } from '../read-chat-secret-ids.ts';
import { postAgentLine } from './agent-line.ts';
import {
  maxAttachments,
  maxBodyLength,
  priorities,
  readAttachments,
  readLineLevel,
  readModelChoice,
} from './line-params.ts';
import { joinLiveCall } from './live-line.ts';

const efforts = [...effortLevels, 'auto'];

const sendParams = takesOnly(
  'Posts a line into a chat. Sent again with the same clientId, it gives the stored line and posts nothing.',
  {
    conversationId: is.id,
    body: nullable(is.text(maxBodyLength)),
    attachments: nullable(is.list(undefined, maxAttachments)),
    mentions: nullable(is.list(is.text(), 50)),
    priority: nullable(is.oneOf(priorities)),
    silent: nullable(is.boolean),
    replyTo: nullable(is.id),
    model: nullable(is.text(200)),
    effort: nullable(is.oneOf(efforts)),
    pin: nullable(is.boolean),
    clientId: nullable(is.text(100)),
    speech: nullable(is.object()),
    secrets: is.anything,
    ultra: nullable(is.boolean),
    marks: is.anything,
    via: nullable(is.oneOf(['phone'])),
  },
  ['conversationId'],
);

export function addSendMessage(registry: RpcRegistry): void {
  const handler = captureSecretsOnPost((params) => readId(params, 'conversationId'), sendMessage);
  registry.add('messages.send', { agent: 'open', params: sendParams }, handler);
}

function sendMessage(params: Params, context: RpcContext): Message {
  const { services, scope } = context;
  const chat = services.chats.require(readId(params, 'conversationId'));
  const agentId = callingAgentId(scope);
  if (agentId) return postAgentLine(services, chat.id, agentId, params);

  // Everything is read before a call is joined: a refused line must not leave one running.
  const input = readOwnersLine(services, chat.id, params);
  const live = joinLiveCall(context, input);
  const line = live ? services.chats.send(live.line) : services.chats.send(input, chat);
  if (live?.forTalker) services.talker.heard(line);
  if (chat.settings.hiddenFromList && !chat.settings.system) {
    services.chats.update(chat.id, { settings: { hiddenFromList: undefined } }, humanId);
  }
  rememberLastChat(context, chat.id);
  return line;
}

function readOwnersLine(services: Services, conversationId: string, params: Params): NewLine {
  const body = readString(params, 'body', { max: maxBodyLength, multiline: true, allowEmpty: true });
  const attachments = readAttachments(services, params);
  const secrets = readChatSecretIds(services, conversationId, params.secrets);
  if (!body.trim() && attachments.length === 0 && secrets.length === 0) rejectParam('body', 'text or an attachment');
  const level = readLineLevel(params);
  const model = readModelChoice(params);
  const pin = readOptionalBoolean(params, 'pin');
  if (pin && model === undefined) rejectParam('pin', 'pin: true only together with a model');
  readSpeechParam(params.speech);
  return {
    conversationId,
    authorId: humanId,
    body,
    attachments,
    ...level,
    model,
    pin,
    meta: dropUndefined({
      ultra: readOptionalBoolean(params, 'ultra') || undefined,
      via: readOptionalEnum(params, 'via', ['phone']),
      secrets: secrets.length > 0 ? secrets : undefined,
    }),
    mentions: readOptionalMemberIds(params, 'mentions', 50),
    replyTo: readOptionalId(params, 'replyTo'),
    effort: readOptionalEnum(params, 'effort', efforts),
    clientId: readOptionalString(params, 'clientId', { max: 100 }),
    speech: params.speech,
    marks: params.marks,
  };
}
