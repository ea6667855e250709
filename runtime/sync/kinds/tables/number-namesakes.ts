import { parseStamp } from '../../../../common/stamps.ts';
import { nameKey } from '../../../../common/text/name-text.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import { numberAgent } from '../../../org/people/person-names.ts';
import { collect } from './collect.ts';

/**
 * Two PCs may each give an agent a name before they hear of each other. The agent of the PC that was in the company first keeps
 * it. The other one's PC gives that a number, so that it happens once.
 */
export const numberNamesakes = collect<string>('two agents go by one name', (services, arrived) => {
  const { user, device } = services.numbers.self() ?? {};
  const team = ownAgents(services).flatMap((agent) => {
    const stamp = parseStamp(agent.id);
    return stamp && stamp.user === user ? [{ ...agent, stamp, key: nameKey(agent.name) }] : [];
  });
  for (const key of new Set(team.filter(({ id }) => arrived.includes(id)).map((agent) => agent.key))) {
    const [, ...late] = team
      .filter((agent) => agent.key === key)
      .sort(({ stamp: a }, { stamp: b }) => a.device - b.device || a.counter - b.counter);
    for (const agent of late.filter(({ stamp }) => stamp.device === device))
      numberAgent(services, agent, 'Two of your PCs had each given an agent this name.');
  }
});
