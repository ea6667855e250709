import { isPlainObject } from '../../../../common/json.ts';
import type { LineCall } from '../../../../common/records/message.ts';
import { isOwnWindowOrDevice } from '../../../../common/rpc.ts';
import { refuseUnheard } from '../../../calls/log/heard-call.ts';
import type { NewLine } from '../../../org/chats/lines/send-line.ts';
import type { RpcContext } from '../../../server/rpc/rpc-context.ts';
import { callSeatOf } from '../../callers/call-seat.ts';

/**
 * For a line said live: joins or opens the caller's call in the chat, and gives the line as part of it. A plain line
 * that the talker voice answers, or that goes on to the PC holding the call, wakes nobody here.
 */
export function joinLiveCall(context: RpcContext, line: NewLine): { line: NewLine; forTalker: boolean } | undefined {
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
