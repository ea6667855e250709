import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import type { RingAlert } from '../../../common/records/call.ts';
import { cutText, oneLine } from '../../../common/text/cut-text.ts';
import { contextChatId, requireToolChat } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleaguesBehind, colleagueView } from '../../visibility/colleague-turn.ts';
import type { Reach } from '../../visibility/whom-it-reaches.ts';
import { hasOwner } from '../hub/call-people.ts';
import type { LiveCall } from '../hub/live-call.ts';

const names = { type: 'array', items: { type: 'string', maxLength: 120 }, maxItems: 8 } as const;

export const devicesField = is
  .field<'auto' | readonly string[]>(
    { oneOf: [{ type: 'string', enum: ['auto'] }, names] },
    (params, key) => params[key] as 'auto' | readonly string[],
  )
  .maybe();

export const alertField = is.oneOf<RingAlert>(['sound', 'display']).maybe();

export const callIdField = is.text(64).maybe().about('Default: the call in this chat, else the call I am part of.');

export function cleanWords(text = '', max: number): string {
  return cutText(oneLine(text), max);
}

export function wantedDevices(devices: 'auto' | readonly string[] | undefined): 'auto' | readonly string[] {
  const given = Array.isArray(devices) ? devices.filter((name: string) => name.trim()) : [];
  return given.length > 0 ? given : 'auto';
}

/**
 * The call that an agent means: the named one, that of its chat, or the person's, when it takes part there. `names` is the
 * tool's field that names another.
 */
export function callFor(context: ToolContext, callId?: string, names?: CallName): LiveCall | undefined {
  const call = meantCall(context, callId, names);
  return call && callOpenToTurn(context, call);
}

/** Whoever reads in its chat may hear the call. */
export function hearersOfCall(context: ToolContext, callId?: string): Reach {
  const call = meantCall(context, callId);
  return { chats: call ? [call.state.conversationId] : [] };
}

function meantCall(context: ToolContext, callId?: string, names?: CallName): LiveCall | undefined {
  const { services, agent } = context;
  const { hub } = services.calls.live;
  const takesPart = (call: LiveCall) => (call.agent(agent.id)?.role ?? 'out') !== 'out';
  if (callId) return hub.get(callId);
  const ofPerson = () => hub.all().filter((one) => hasOwner(one, services.pcs.person()) && takesPart(one));
  return hub.ofChat(contextChatId(context) ?? '') ?? onlyCall(context, ofPerson(), names);
}

type CallName = 'callId' | 'room';

/**
 * Of the calls that an agent is in, the one that it means: rather one that it speaks in than one that it only hears, and of
 * several the one of its chat.
 */
export function onlyCall(
  context: ToolContext,
  calls: readonly LiveCall[],
  names: CallName = 'callId',
): LiveCall | undefined {
  const view = colleagueView(context.services, context.runId);
  // A turn for a colleague learns of no call that is closed to them.
  const open = view ? calls.filter(({ state }) => view.readsFrom(state.conversationId) !== undefined) : calls;
  const spokenIn = open.filter((call) => call.agent(context.agent.id)?.role === 'in');
  const [only = calls[0], ...others] = spokenIn.length > 0 ? spokenIn : open;
  if (!only || others.length === 0) return only;
  const several = [only, ...others];
  const here = several.find(({ state }) => state.conversationId === contextChatId(context));
  if (here) return here;
  const named = several.map(({ id, state: { conversationId } }) =>
    names === 'room' ? conversationId : `${id} (chat ${conversationId})`,
  );
  return throwBadRequest(`I am in several live calls: ${names} names one of ${named.join(', ')}.`);
}

/** Refuses a call that is closed to somebody for whom the agent works now. What it says there is theirs. */
export function callOpenToTurn(context: ToolContext, call: LiveCall): LiveCall {
  requireToolChat(context, call.state.conversationId, { mustBeMember: false });
  for (const id of colleaguesBehind(context.services, context.runId)) call.toldFor.add(id);
  return call;
}

export function noCallText(callId: string | undefined): string {
  return callId ? `No running call ${callId}.` : 'No call runs that I am part of.';
}
