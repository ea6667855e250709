import { is } from '../../../common/fields/is.ts';
import type { RingAlert } from '../../../common/records/call.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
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
  return oneLine(text).slice(0, max);
}

export function wantedDevices(devices: 'auto' | readonly string[] | undefined): 'auto' | readonly string[] {
  const given = Array.isArray(devices) ? devices.filter((name: string) => name.trim()) : [];
  return given.length > 0 ? given : 'auto';
}

/** The call that an agent means: the named one, that of its chat, or the person's, when it takes part there. */
export function callFor({ services, agent, conversationId }: ToolContext, callId?: string): LiveCall | undefined {
  const { hub } = services.calls.live;
  if (callId) return hub.get(callId);
  const hasPerson = ({ state }: LiveCall) => state.people.some(({ id, state: at }) => id === 'human' && at === 'in');
  const takesPart = (call: LiveCall) => (call.agent(agent.id)?.role ?? 'out') !== 'out';
  const ofChat = conversationId === undefined ? undefined : hub.ofChat(conversationId);
  return ofChat ?? hub.all().find((call) => hasPerson(call) && takesPart(call));
}

export function noCallText(callId: string | undefined): string {
  return callId ? `No running call ${callId}.` : 'No call runs that I am part of.';
}
