import { calledBy } from '../../../common/chats/mentions.ts';
import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { asObject, asText } from '../../../common/json.ts';
import { type Meant, meantBy, severalText } from '../../../common/named.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { Askers } from '../hub/hub-needs.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { notStopped } from '../words/talker/talker-notes.ts';
import { callAgentsOf } from '../words/voice-agent.ts';
import { mayTellWork, workLinesFor } from '../words/work-lines.ts';
import { whyIdle } from '../work/why-idle.ts';

const nameChars = 120;
const whyChars = 200;

interface VoiceTool {
  name: string;
  description: string;
  parameters: JsonSchema;
}

const text = (description: string) => ({ type: 'string', description }) as const;

/** What the model of a live voice may do in a call, besides handing work over. */
export const callVoiceTools: readonly VoiceTool[] = [
  {
    name: 'pass_on',
    description:
      'I pass something on to the agent I speak for. mode "next": it reaches the agent at its next step. mode "now": it matters right away. mode "stop": the person wants the work stopped.',
    parameters: {
      type: 'object',
      properties: {
        mode: { ...text('next, now or stop.'), enum: ['next', 'now', 'stop'] },
        note: text('What to pass on, in a short sentence (not needed for stop).'),
      },
      required: ['mode'],
    },
  },
  {
    name: 'resume',
    description: 'The person says the stopped work should go on: it lets the held agents continue.',
    parameters: { type: 'object', properties: { note: text('What the person added, if anything.') } },
  },
  {
    name: 'agent_status',
    description: 'What an agent is doing right now and its last steps. Without a name: the agent I speak for.',
    parameters: { type: 'object', properties: { agent: text('The agent by name.') } },
  },
  {
    name: 'bring_in',
    description: 'I bring an agent of this chat into the call, so it takes part and the person can ask it.',
    parameters: {
      type: 'object',
      properties: { agent: text('The agent by name.'), why: text('Why it comes in, in a few words.') },
      required: ['agent'],
    },
  },
];

interface VoiceToolCall {
  name: string;
  args: unknown;
  by: Askers;
}

/** Gives what the voice's model reads. */
export function runVoiceTool(services: Services, call: LiveCall, { name, args: given, by }: VoiceToolCall): string {
  const { hub, toAgents, stops, digest } = services.calls.live;
  const args = asObject(given);
  const note = asText(args.note).trim();
  const read = (key: string, chars: number) => firstChars(asText(args[key]).trim(), chars);
  const nameOf = (id: string) => call.agent(id)?.name ?? services.agents.get(id)?.name ?? 'The agent';
  switch (name) {
    case 'pass_on': {
      if (args.mode === 'stop') {
        if (!hub.stop(call, 'voice', by.speaker)) return notStopped;
        return 'Stopped. My whole answer is "Stopped." ("Gestoppt." in German) and I listen until they have explained.';
      }
      const mode = args.mode === 'now' ? 'now' : 'next';
      if (!note) return 'Nothing passed on: the note is empty.';
      const agentId = call.speaker();
      toAgents.voiceRead(call.id, agentId, { text: note, mode, whose: by.whose });
      if (call.state.stop) return 'Kept: the work is stopped, and hears it once they let it go on.';
      const why = whyIdle(services, agentId);
      if (why) return `Passed on, but it does not begin, and I tell them so: ${why}`;
      return mode === 'now'
        ? 'Passed on now – the agent takes it at its next step.'
        : "Passed on – it reaches the agent's next step.";
    }
    case 'resume': {
      const resumed = stops.resume(call, 'voice', note, { whose: by.speaker });
      if (resumed.length > 0) return `The work goes on: ${resumed.map(nameOf).join(', ')}.`;
      if (call.state.stop) return 'The work stays stopped: it is not theirs to let go on.';
      if (call.record.stop?.left) return 'That stop has run out: what should go on I pass on anew, with pass_on.';
      return 'Nothing was stopped.';
    }
    case 'agent_status': {
      const wished = read('agent', nameChars);
      const meant = wished ? callAgentMeant(services, call, wished) : undefined;
      if (meant?.is === 'several') return severalText(wished, meant.things);
      if (meant?.is === 'none') return `I do not know an agent "${wished}" in this call.`;
      const agentId = meant?.thing.id ?? call.speaker();
      const { conversationId } = call.state;
      const now = workLinesFor(services, conversationId, digest).line(agentId, nameOf(agentId));
      const line = now ?? `${nameOf(agentId)} is not working right now.`;
      const steps = mayTellWork(services, conversationId)(agentId) ? digest.recent(agentId) : [];
      return steps.length > 0 ? `${line}\nLast steps: ${steps.join(' → ')}` : line;
    }
    case 'bring_in': {
      const wished = read('agent', nameChars);
      const meant = callAgentMeant(services, call, wished);
      if (meant.is === 'several') return severalText(wished, meant.things);
      if (meant.is === 'none') return 'Only an agent of this chat can come in.';
      const agentId = meant.thing.id;
      const reason = whyNotInCall(services, call.state.conversationId, agentId, { by: 'gate' });
      if (reason) return `${nameOf(agentId)} cannot come in: ${reason}.`;
      hub.setRole(call, { agentId, role: 'in', by: 'gate', why: read('why', whyChars) || undefined });
      return `${nameOf(agentId)} is in the call now.`;
    }
    default:
      return 'There is no such tool.';
  }
}

/** One of the call's agents, else another of its chat. */
function callAgentMeant(services: Services, call: LiveCall, said: string): Meant<{ id: string; name: string }> {
  const { agents, conversationId } = call.state;
  const inCall = agents.map(({ agentId, name }) => ({ id: agentId, name }));
  const meant = meantBy(said, inCall, ({ name }) => name);
  return meant.is === 'none' ? meantBy(said, callAgentsOf(services, conversationId), calledBy) : meant;
}
