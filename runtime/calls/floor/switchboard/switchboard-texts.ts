import type { JsonSchema } from '../../../../common/fields/json-schema.ts';
import type { LiveCallState } from '../../../../common/records/call.ts';
import { brief } from '../../../../common/text/cut-text.ts';

const captionLines = 6;

export const switchboardPrompt = `You are the switchboard of a voice call between a person and their team of AI agents.
One agent (the lead) is already in the call and its voice answers. The other agents listen in the background and cost nothing until they speak.
After each sentence of the person, and after each answer of an agent, you decide in well under a second:
- bids: the listening agents (at most 2) who should speak next, each with its id and about – at most 80 characters in the language of the call saying what it would add ("the delivery date from the mail"). Usually none; one is common; two only when the moment plainly needs both. Never the lead or an agent not on the list.
  Bid for an agent only when it has something new and useful for this moment: the sentence is a request, question or news for its role, quests or current work, or it knows something the call needs that nobody said yet. Never bid for an agent to agree, to thank, to repeat or sum up what was said, or because it could be loosely related. After an agent's answer, bid only when another agent can add or correct something that matters now – most answers need nobody else.
- live: true when the voice should answer the person's sentence; false when the person is thinking aloud, dictating, talking to someone else in the room, or only filling a pause – then the voice stays quiet and listens. After an agent's answer live is not asked: write true.
Answer only with the JSON object {"live": true|false, "bids": [{"agentId": "...", "about": "..."}]}.`;

const text = { type: 'string' } as const;

export const switchboardSchema: JsonSchema = {
  type: 'object',
  properties: {
    live: { type: 'boolean' },
    bids: {
      type: 'array',
      items: {
        type: 'object',
        properties: { agentId: text, about: text },
        required: ['agentId', 'about'],
        additionalProperties: false,
      },
    },
  },
  required: ['live', 'bids'],
  additionalProperties: false,
};

/** What the switchboard is asked about: the person's sentence, or the agent that has just answered. */
export type SwitchboardMoment = { sentence: string } | { answered: string };

export interface AgentCard {
  agentId: string;
  name: string;
  role: string;
  /** How its work stands. */
  doing?: string;
  /** The titles of its open tasks. */
  quests: string[];
}

export function switchboardInput(state: LiveCallState, cards: readonly AgentCard[], moment: SwitchboardMoment): string {
  const nameOf = (id: string) => state.agents.find(({ agentId }) => agentId === id)?.name ?? id;
  // Who led may have stepped back, and be wanted again.
  const present = state.agents.filter(({ role }) => role === 'in');
  const lead = present.find(({ agentId }) => agentId === state.lead) ?? present[0];
  const said = 'sentence' in moment ? `: ${moment.sentence}` : undefined;
  const lines = state.caption
    .filter(({ partial }) => !partial)
    .map(({ name, text: words }) => `${name}: ${words}`)
    .filter((line) => said === undefined || !line.endsWith(said))
    .slice(-captionLines);
  return [
    `Lead in the call: ${lead ? `${lead.agentId} · ${lead.name}` : 'nobody'}`,
    'Listening agents:',
    ...cards.map((card) => `- ${cardLine(card)}`),
    ...(lines.length > 0 ? ['Last lines:', ...lines.map((line) => `  ${brief(line, 300)}`)] : []),
    'sentence' in moment
      ? `The person now says: "${brief(moment.sentence, 600)}"`
      : `${nameOf(moment.answered)} has just finished answering. Should a listening agent add something now?`,
  ].join('\n');
}

function cardLine({ agentId, name, role, doing, quests }: AgentCard): string {
  const parts = [
    `${agentId} · ${name}${role ? ` – ${brief(role, 60)}` : ''}`,
    ...(doing ? [`now: ${brief(doing.replace(`${name}: `, ''), 60)}`] : []),
    ...(quests.length > 0 ? [`quests: ${quests.map((title) => brief(title, 40)).join('; ')}`] : []),
  ];
  return brief(parts.join(' · '), 240);
}
