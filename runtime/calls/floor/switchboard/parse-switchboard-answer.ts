import { isPlainObject, tryParseJson } from '../../../../common/json.ts';
import { meantBy } from '../../../../common/named.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';

export interface SwitchboardAnswer {
  /** The voice answers the person. */
  live: boolean;
  bids: { agentId: string; about: string }[];
}

const mostBids = 2;
const aboutChars = 80;

/** Nothing when the model gave no usable answer. It may call an agent by its name. */
export function parseSwitchboardAnswer(
  raw: unknown,
  listening: readonly { agentId: string; name: string }[],
): SwitchboardAnswer | undefined {
  const answer = typeof raw === 'string' ? tryParseJson(raw.trim().replace(/^```(?:json)?|```$/gi, '')) : raw;
  if (!isPlainObject(answer) || typeof answer.live !== 'boolean' || !Array.isArray(answer.bids)) return undefined;
  const agents = listening.map(({ agentId, name }) => ({ id: agentId, name }));
  const bids = new Map<string, string>();
  for (const bid of answer.bids as unknown[]) {
    const { agentId, about } = isPlainObject(bid) ? bid : { agentId: bid, about: '' };
    if (typeof agentId !== 'string') continue;
    const meant = meantBy(agentId, agents, ({ name }) => name);
    if (meant.is !== 'one' || bids.has(meant.thing.id) || bids.size === mostBids) continue;
    bids.set(meant.thing.id, typeof about === 'string' ? firstChars(oneLine(about), aboutChars) : '');
  }
  return { live: answer.live, bids: Array.from(bids, ([agentId, about]) => ({ agentId, about })) };
}
