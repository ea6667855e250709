import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import type { Route } from '../../../common/records/route.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';

export interface SystemSection {
  name: string;
  text: string;
}

/** The stable half of an agent's system prompt. */
export function buildSystemSections(
  _services: Services,
  _request: { agent: Agent; mode: Mode; route: Route },
): SystemSection[] {
  return refuseNotBuilt('buildSystemSections');
}
