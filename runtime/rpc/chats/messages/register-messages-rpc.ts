import { isPersonTextLine } from '../../../../common/chats/line-rules.ts';
import type { SentMessage } from '../../../../common/chats/method-answers.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { pastedIn } from '../../../../common/dictation/pasted-text.ts';
import { readSpeechParam } from '../../../../common/dictation/spoken-line.ts';
import { OstrelError, throwNotFound } from '../../../../common/errors.ts';
import { sentOf, withSent } from '../../../../common/fields/fields.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { humanId, isHumanId } from '../../../../common/ids.ts';
import { asObject, isPlainObject } from '../../../../common/json.ts';
import { messageMethods } from '../../../../common/methods/messages.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import { activitiesInChat } from '../../../../common/org/activities-in-chat.ts';
import type { LineCall, Message, MessageMeta } from '../../../../common/records/message.ts';
import {
  callingAgentId,
  isAgentOrScript,
  isOwnWindowOrDevice,
  isScript,
  writesAsOwner,
} from '../../../../common/rpc.ts';
import { heardBeside, refuseUnheard } from '../../../calls/log/heard-call.ts';
import { mentionsAhead } from '../../../org/chats/lines/line-mentions.ts';
import { ownClientId } from '../../../org/chats/lines/message-id.ts';
import { refuseWriter } from '../../../org/chats/lines/refuse-writer.ts';
import type { NewLine } from '../../../org/chats/lines/send-line.ts';
import { maxPage } from '../../../org/chats/stores/message-store.ts';
import { captureWords, maskWords } from '../../../security/secrets/capture/capture-words.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import type { Services } from '../../../services.ts';
import { tryAccountOfTurn } from '../../../sync/far/agent-models.ts';
import { throwNotStopped } from '../../../sync/far/live/stop-across-pcs.ts';
import { refuseSecretToCompany } from '../../../sync/members/chat-sides.ts';
import { whyQuestionStays } from '../../../tasks/asks/answered-question.ts';
import { messageSchedulePayload } from '../../../tasks/schedules/message-schedule-payload.ts';
import { refusePast } from '../../../tasks/schedules/schedule-edits.ts';
import { takeUpFailedWork } from '../../../tasks/work/failed-work.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { repickLines } from '../../../turns/route/other-model.ts';
import { stopChatWork } from '../../../turns/stop-chat-work.ts';
import { canBeTriedAgain, tryAgainWake } from '../../../turns/try-again.ts';
import { type ChatAccess, readsTime } from '../../../visibility/chat-access.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName } from '../../../visibility/member-names.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { takeBackStops } from '../../../work-stop/far-stops.ts';
import { callSeatOf } from '../../callers/caller-seat.ts';
import { type ChatCallerView, chatCallerOf } from '../../callers/chat-caller.ts';
import { rememberLastChat } from '../../callers/last-chat.ts';
import { personOfCall } from '../../callers/who-calls.ts';
import { stopAtCompany } from '../../company-views.ts';
import { postExternalLine } from '../../external/post-external-line.ts';
import { type Handler, registrar } from '../../registrar.ts';
import { emptySentDraft } from '../../system/drafts.ts';
import { postColleagueLine } from '../colleagues/post-colleague-line.ts';
import { readChatSecretIds } from '../read-chat-secret-ids.ts';
import { checkReplyTo, postAgentLine, refusePersonsOnly } from './agent-line.ts';
import { readAttachments, readLineLevel } from './line-params.ts';

const stopMessages: Handler<'messages.stop'> = async (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { chat } = caller.reads(params.conversationId);
  const activity = agentActivityOf(services.bus);
  const companys = activitiesInChat(activity.companys(), chat.id);
  const isShownAtWork = activity.of(chat.id).some(({ agentId }) => agentId === params.agentId);
  if (params.agentId && !isShownAtWork && services.chats.isMember(chat.id, params.agentId))
    refuseAtColleagues(services, params.agentId);
  const isAtCompany = companys.some(({ agentId }) => agentId === (params.agentId ?? agentId));
  const [isStopped] = await Promise.all([
    stopChatWork(services, chat.id, params.agentId, caller.id),
    isAtCompany && stopAtCompany(context, chat.id, params.agentId),
  ]);
  if (!isStopped) throwNotStopped();
  return { ok: true };
};

/** No other PC sees or stops what an agent does on a colleague's. */
function refuseAtColleagues({ agents, pcs }: Services, agentId: string): void {
  const pc = pcs.store.get(pcs.agentElsewhere(agentId) ?? '');
  if (!pc || pcs.memberAt(pc) === undefined || pcs.isOwnPc(pc.id)) return;
  const { name } = agents.require(agentId);
  throw new OstrelError('unavailable', `${name} works on ${pcs.nameOf(pc.id)} and can only be stopped there.`);
}

const retryMessage: Handler<'messages.retry'> = async ({ messageId, model }, context) => {
  const { services, scope } = context;
  const line = services.chats.requireMessage(messageId);
  checkRetryable(services, line);
  if (model) {
    // Another model may be another company's, which reads the lines then.
    if (!isOwnWindowOrDevice(scope))
      throw new OstrelError('forbidden', 'Only the person picks the model of their words.');
    repickLines(services, line.authorId, line.conversationId, model);
  }
  takeBackStops(services, line.authorId, line.conversationId);
  const taskId = line.taskId ?? services.runs.get(line.runId ?? '')?.taskId;
  if (line.runId) await tryAccountOfTurn(services, line.authorId, line.runId);
  if (taskId) takeUpFailedWork(services, taskId);
  services.wakes.wake({
    ...tryAgainWake(line, knownMemberName(services, personOfCall(context))),
    taskId,
    wokenBy: lastingWords(wordsOfLine(services, line)),
  });
  return { ok: true };
};

const sendMessage = captureSecretsOnPost<'messages.send'>(({ conversationId }) => conversationId, postLine);

const scheduleMessage: Handler<'messages.schedule'> = (params, context) => {
  const { services, scope } = context;
  const conversationId = services.chats.require(params.conversationId).id;
  const agentId = callingAgentId(scope);
  const { body, mentions, spec, priority, ultra, pasted } = params;
  const byScript = isScript(scope);
  if (isAgentOrScript(scope)) refusePast(spec, services.clock.now());
  const ownerId = agentId ?? personOfCall(context);
  refuseWriter(services, conversationId, { authorId: ownerId, authorKind: agentId ? 'agent' : 'human' });
  const pc = isPartnerHere(services, ownerId) ? services.pcs.self()?.id : undefined;
  const named = mentionsAhead(services, { conversationId, authorId: ownerId, body });
  const said = services.secrets.redact(body);
  const { payload, ...worded } = messageSchedulePayload(said, {
    mentions: [...(mentions ?? []), ...named],
    priority,
    ultra: ultra && !byScript,
    pasted: pastedIn(said, maskWords(services, pasted)),
  });
  return services.scheduler.create({
    ownerId,
    conversationId,
    spec,
    ...worded,
    payload: dropUndefined({ ...payload, byScript: byScript || undefined, pc }),
  });
};

const editMessage = captureSecretsOnPost<'messages.edit'>(chatOfOwnLine, (params, context) => {
  const caller = chatCallerOf(context);
  const { id, body, pasted } = params;
  checkMessageEditRights(context, caller, id);
  const { services, scope } = context;
  const why = callingAgentId(scope) && whyQuestionStays(services, services.chats.requireMessage(id), body);
  if (why) throw new OstrelError('conflict', why, { details: { messageId: id } });
  return caller.message(
    services.chats.edit(id, body, actorOf(context, caller), { pasted: maskWords(services, pasted) }),
  );
});

export const deleteMessage: Handler<'messages.delete'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { id } = params;
  checkMessageEditRights(context, caller, id);
  context.services.chats.removeMessage(id, actorOf(context, caller));
  return { ok: true };
};

const ownPages = { usual: 60, max: 200, settledOnly: false };
const outsidersPages = { usual: 50, max: 100, settledOnly: true };

const listMessages: Handler<'messages.list'> = (params, context) => {
  const { services, scope } = context;
  const caller = chatCallerOf(context);
  const access = caller.reads(params.conversationId);
  const { usual, max, settledOnly } = scope.kind === 'external' ? outsidersPages : ownPages;
  const { limit = usual } = params;
  if (limit > max) rejectParam('limit', `a number ≤ ${max}`);
  const end = readUpperBound(params, services, access);
  const isShown = ({ state, seq }: Message) => (!settledOnly || state !== 'streaming') && seq < (end ?? Infinity);
  const page =
    params.afterSeq === undefined
      ? messagePage(services, access, end, limit, settledOnly)
      : services.chats.messagesFor(access, { afterSeq: params.afterSeq, limit }).filter(isShown);
  return page.map((line) => caller.message(line));
};

export const registerMessagesRpc = registrar(messageMethods, {
  'messages.list': { agent: 'open', script: true, colleague: 'member', external: true, run: listMessages },
  'messages.send': {
    agent: 'open',
    script: true,
    run: sendMessage,
    forColleague: postColleagueLine,
    forExternal: postExternalLine,
  },
  'messages.edit': { agent: 'open', colleague: 'member', run: editMessage },
  'messages.delete': { agent: 'open', colleague: 'member', run: deleteMessage },
  'messages.stop': { agent: 'open', colleague: 'member', run: stopMessages },
  'messages.retry': { agent: 'open', run: retryMessage },
  'messages.schedule': { agent: 'open', script: true, run: scheduleMessage },
});

function readUpperBound(
  { before, beforeSeq }: ParamsOf<'messages.list'>,
  { chats }: Services,
  access: ChatAccess,
): number | undefined {
  if (before === undefined) return beforeSeq;
  const line = chats.message(before);
  return line?.conversationId === access.chat.id && readsTime(access, line.createdAt)
    ? line.seq
    : throwNotFound('Line');
}

/** A page that skips lines still being written is filled up, or its reader would take it for the first. */
function messagePage(
  { chats }: Services,
  access: ChatAccess,
  beforeSeq: number | undefined,
  limit: number,
  settledOnly: boolean,
): Message[] {
  for (let asked = limit; ; ) {
    const page = chats.messagesFor(access, { beforeSeq, limit: asked });
    const kept = settledOnly ? page.filter(({ state }) => state !== 'streaming') : page;
    if (kept.length >= limit || page.length < asked || asked >= maxPage) return kept.slice(-limit);
    asked = limit + page.length - kept.length;
  }
}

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

async function postLine(params: ParamsOf<'messages.send'>, context: RpcContext): Promise<SentMessage> {
  const { services, scope } = context;
  const chat = services.chats.require(params.conversationId);
  const agentId = callingAgentId(scope);
  if (agentId) return postAgentLine(services, chat.id, agentId, sentOf(params));
  if (isScript(scope)) {
    refusePersonsOnly(sentOf(params), "a script's");
    checkReplyTo(services, chat.id, params.replyTo);
  }

  // Everything is read before a call is joined: a refused line must not leave one running.
  const author = personOfCall(context);
  const input = await readOwnLine(services, author, chat.id, params, isScript(scope) ? 'script' : params.via);
  // It may have been deleted meanwhile.
  services.chats.require(chat.id);
  const live = joinLiveCall(context, input);
  const heard = live && heardBeside(services, live.line);
  if (heard) return heard;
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

function checkRetryable(services: Services, line: Message): void {
  const { id: messageId, authorId: agentId, state } = line;
  if (line.authorKind !== 'agent') rejectParam('messageId', 'an answer written by an agent');
  if (!canBeTriedAgain(line)) {
    throw new OstrelError('conflict', 'Only failed or stopped answers can be retried.', {
      details: { messageId, state },
    });
  }
  if (!isLiveAgentId(services, agentId)) {
    throw new OstrelError('conflict', 'This agent is archived.', { details: { agentId } });
  }
  if (!services.chats.isMember(line.conversationId, agentId)) {
    throw new OstrelError('conflict', 'This agent is no longer in the chat.', { details: { agentId } });
  }
}

/**
 * Puts the keys that the person types into the vault before the handler sees the line, so that it is stored with
 * their handles from the start; a value that the vault holds already becomes its handle whoever writes it.
 * `chatOf` gives the line's chat, or nothing when the line is not the person's.
 */
function captureSecretsOnPost<Name extends 'messages.send' | 'messages.edit'>(
  chatOf: (params: ParamsOf<Name>, services: Services) => string | undefined,
  handler: Handler<Name>,
): Handler<Name> {
  return (params, context) => {
    const { scope, services } = context;
    const { body, marks } = sentOf(params);
    if (typeof body !== 'string') return handler(params, context);
    // Dictation marks point into the old text, and what was pasted is looked for in the new one.
    const { pasted } = asObject(marks);
    const post = (masked: string) =>
      handler(
        masked === body
          ? params
          : withSent(params, { body: masked, marks: pasted && { pasted: maskWords(services, pasted) } }),
        context,
      );
    const chatId = writesAsOwner(scope) ? chatOf(params, services) : undefined;
    const byPerson = chatId !== undefined && services.chats.get(chatId) !== undefined;
    const taken = captureWords(services, body, { byPerson, chatId });
    return taken instanceof Promise ? taken.then(post) : post(taken);
  };
}
