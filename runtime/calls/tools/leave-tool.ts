import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { callFor, callIdField, cleanWords, hearersOfCall, noCallText } from './call-fields.ts';

export const leaveTool = defineTool({
  name: 'call.leave',
  description:
    'I step back from the call I am in: to the background (listening – no cost, I read the call at my next turn and can be brought back) or out of it.',
  fields: {
    callId: callIdField,
    to: is.oneOf(['listening', 'out']).about('listening: stay in the background; out: leave the call.'),
    note: is.text(200).maybe().about('One sentence my voice may say ("I am off to fix the build").'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: ({ callId }, context) => hearersOfCall(context, callId),
  describe: ({ to, callId }) =>
    reversibleEffect(to === 'out' ? 'Leave the call' : 'Step back to the background of the call', callId),
  run({ callId, to: role, note }, context) {
    const { services, agent } = context;
    const call = callFor(context, callId);
    if (!call) throwBadRequest(noCallText(callId));
    const now = call.agent(agent.id)?.role ?? 'out';
    if (now === 'out') throwBadRequest('I am not in this call.');
    const by = `agent:${agent.id}`;
    const asListener = { by, purpose: 'listening' } as const;
    if (
      now === 'knocking' &&
      role === 'listening' &&
      whyNotInCall(services, call.state.conversationId, agent.id, asListener)
    )
      throwBadRequest('I only knock at this call and am not in its chat: I can leave it (to: out).');
    const why = cleanWords(services.secrets.redact(note ?? ''), 200);
    services.calls.live.hub.setRole(call, { agentId: agent.id, role, by, why: why || undefined });
    // Whoever is still in the call says it.
    if (now === 'in' && why) call.speakingOrder.say(call.speaker(), `${agent.name} leaves the talk for now: ${why}`);
    return { ok: true, role: call.agent(agent.id)?.role };
  },
});
