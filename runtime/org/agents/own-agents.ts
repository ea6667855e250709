import { topManager } from '../../../common/org/top-manager.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'agents'>;

/**
 * The agents of this PC's person. A member's PC has those of the company too, which tell the company what they hear: they get
 * none of what is the person's alone.
 */
export function ownAgents({ agents }: Needs, { untouched = false } = {}): Agent[] {
  return agents.list({ includeArchived: untouched, untouched }).filter(({ ofCompany }) => !ofCompany);
}

/** Who looks after what the app itself has for this PC's person. */
export function ownTopManager(services: Needs): Agent | undefined {
  return topManager(ownAgents(services));
}
