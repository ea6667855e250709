import type { SentMessage } from '../../../../common/chats/method-answers.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { readSpeechParam } from '../../../../common/dictation/spoken-line.ts';
import { sentOf } from '../../../../common/fields/fields.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { isPlainObject } from '../../../../common/json.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { LineCall, MessageMeta } from '../../../../common/records/message.ts';
import { callingAgentId, isOwnWindowOrDevice, isScript } from '../../../../common/rpc.ts';
import { refuseUnheard } from '../../../calls/log/heard-call.ts';
import { mentionsAhead } from '../../../org/chats/lines/line-mentions.ts';
import { ownClientId } from '../../../org/chats/lines/message-id.ts';
import { type NewLine, refuseNonMember } from '../../../org/chats/lines/send-line.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { Services } from '../../../services.ts';
import { refuseSecretToCompany } from '../../../sync/members/chat-sides.ts';
import { messageSchedulePayload } from '../../../tasks/schedules/message-schedule-payload.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { callSeatOf } from '../../callers/call-seat.ts';
import { rememberLastChat } from '../../callers/last-chat.ts';
import { personOfCall } from '../../callers/who-calls.ts';
import type { Handler } from '../../registrar.ts';
import { emptySentDraft } from '../../system/drafts.ts';
import { readChatSecretIds } from '../read-chat-secret-ids.ts';
import { postAgentLine, refusePersonsOnly } from './agent-line.ts';
import { captureSecretsOnPost } from './capture-secrets-on-post.ts';
import { readAttachments, readLineLevel } from './line-params.ts';

export const sendMessage = captureSecretsOnPost<'messages.send'>(({ conversationId }) => conversationId, postLine);

async function postLine(params: ParamsOf<'messages.send'>, context: RpcContext): Promise<SentMessage> {
  const { services, scope } = context;
  const chat = services.chats.require(params.conversationId);
  const agentId = callingAgentId(scope);
  if (agentId) return postAgentLine(services, chat.id, agentId, sentOf(params));
  if (isScript(scope)) refusePersonsOnly(sentOf(params), "a script's");

  // Everything is read before a call is joined: a refused line must not leave one running.
  const author = personOfCall(context);
  const input = await readOwnLine(services, author, chat.id, params, isScript(scope) ? 'script' : params.via);
  // It may have been deleted meanwhile.
  services.chats.require(chat.id);
  const live = joinLiveCall(context, input);
  const line = live ? services.chats.send(live.line) : services.chats.send(input, chat);
  if (live?.forTalker) services.calls.talker.heard(line);
  if (chat.settings.hiddenFromList && !chat.settings.system) {
    services.chats.update(chat.id, { settings: { hiddenFromList: undefined } }, author);
  }
  emptySentDraft(services, line);
  rememberLastChat(context, chat.id);
  return line;
}

async function readOwnLine(
  services: Services,
  authorId: string,
  conversationId: string,
  params: ParamsOf<'messages.send'>,
  via: MessageMeta['via'],
): Promise<NewLine> {
  const { body } = params;
  const secrets = readChatSecretIds(services, conversationId, params.secrets);
  if (secrets.length > 0) refuseSecretToCompany(services, conversationId);
  const level = readLineLevel(params);
  const { model, pin, speech } = params;
  if (pin && model === undefined) rejectParam('pin', 'pin: true only together with a model');
  readSpeechParam(speech);
  const attachments = await readAttachments(services, conversationId, params.attachments);
  if (!body.trim() && attachments.length === 0 && secrets.length === 0) rejectParam('body', 'text or an attachment');
  const { ultra, mentions, replyTo, effort, marks } = params;
  // Or a script would be given the person's own line under its id, also of a private chat.
  const clientId = via === 'script' ? ownClientId(via, params.clientId) : params.clientId;
  const meta = dropUndefined({ ultra: ultra || undefined, via, secrets: secrets.length > 0 ? secrets : undefined });
  const content = { body, attachments, mentions, replyTo, speech, marks, meta };
  return { conversationId, authorId, clientId, ...content, ...level, model, pin, effort };
}

export const scheduleMessage: Handler<'messages.schedule'> = (params, context) => {
  const { services, scope } = context;
  const conversationId = services.chats.require(params.conversationId).id;
  const agentId = callingAgentId(scope);
  if (agentId && !services.chats.isMember(conversationId, agentId)) refuseNonMember(conversationId);
  const { body, mentions, spec, priority, ultra } = params;
  const byScript = isScript(scope);
  const ownerId = agentId ?? personOfCall(context);
  const pc = isPartnerHere(services, ownerId) ? services.pcs.self()?.id : undefined;
  const named = mentionsAhead(services, { conversationId, authorId: ownerId, body });
  const options = { mentions: [...(mentions ?? []), ...named], priority, ultra: ultra && !byScript };
  const { payload, ...worded } = messageSchedulePayload(services.secrets.redact(body), options);
  return services.scheduler.create({
    ownerId,
    conversationId,
    spec,
    ...worded,
    payload: dropUndefined({ ...payload, byScript: byScript || undefined, pc }),
  });
};

/**
 * For a line said live: joins or opens the caller's call in the chat, and gives the line as part of it. A plain line
 * that the talker voice answers, or that goes on to the PC holding the call, wakes nobody here.
 */
function joinLiveCall(context: RpcContext, line: NewLine): { line: NewLine; forTalker: boolean } | undefined {
  const { services, scope, signal } = context;
  const { conversationId, speech } = line;
  const { log, talker } = services.calls;
  if (!isPlainObject(speech) || speech.live !== true || !isOwnWindowOrDevice(scope)) return undefined;

  const seat = callSeatOf(context);
  const callId = typeof speech.call === 'string' ? speech.call : undefined;
  refuseUnheard(services, conversationId, callId);
  const id = log.start(conversationId, seat, signal, callId);
  const forTalker = isPlain(line) && talker.serves(id);
  const to = isPlain(line) && !forTalker ? log.relaysTo(conversationId, id) : undefined;
  const relay = to !== undefined;
  const call: LineCall = { id, participant: `device:${seat.key}`, name: seat.name, ...(relay && { relay, to }) };
  return { line: { ...line, silent: forTalker || relay || line.silent, meta: { ...line.meta, call } }, forTalker };
}

function isPlain({ body, attachments, mentions, priority, silent, model, meta }: NewLine): boolean {
  const extras = attachments?.length || mentions?.length || priority || silent || model || meta?.secrets || meta?.ultra;
  return Boolean(body?.trim()) && !extras;
}
