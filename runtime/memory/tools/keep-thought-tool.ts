import { asText } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { keepThoughts } from '../thoughts.ts';

/** A tool of the companion, not of its agent. */
export const keepThoughtTool = {
  name: 'thought.keep',
  args: '{text}',
  line: 'Keeps a thought of mine in keywords – what I noticed, suspect, want to look at again, how things hang together – in my own thoughts file, one line each (up to five). The newest open each of my runs; knowledge.find finds the file like any memory. Rough is fine; a secret value stays out.',
  run(services: Services, agent: Pick<Agent, 'id' | 'name'>, text: unknown): string {
    const added = keepThoughts(services, agent, [text].flat().map(asText).join('\n'));
    if (added === undefined) return 'thought.keep needs a text.';
    return added === 0 ? 'kept already' : `kept: ${added}`;
  },
};
