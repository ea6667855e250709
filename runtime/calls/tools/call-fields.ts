import { is } from '../../../common/fields/is.ts';
import type { RingAlert } from '../../../common/records/call.ts';
import { cutText, oneLine } from '../../../common/text/cut-text.ts';
import { contextChatId, requireToolChat } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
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

/** The call that an agent means: the named one, that of its chat, or the person's, when it takes part there. */
export function callFor(context: ToolContext, callId?: string): LiveCall | undefined {
  const call = meantCall(context, callId);
  return call && callOpenToTurn(context, call);
}

/** Whoever reads in its chat may hear the call. */
export function hearersOfCall(context: ToolContext, callId?: string): Reach {
  const call = meantCall(context, callId);
  return { chats: call ? [call.state.conversationId] : [] };
}

function meantCall(context: ToolContext, callId?: string): LiveCall | undefined {
  const { services, agent } = context;
  const { hub } = services.calls.live;
  const takesPart = (call: LiveCall) => (call.agent(agent.id)?.role ?? 'out') !== 'out';
  const ofChat = hub.ofChat(contextChatId(context) ?? '');
  return callId
    ? hub.get(callId)
    : (ofChat ?? hub.all().find((one) => hasOwner(one, context.services.pcs.person()) && takesPart(one)));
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
