import { attempt } from '../../../common/attempt.ts';
import { humanId } from '../../../common/ids.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import type { GateRequest } from './gate-request.ts';
import type { Names } from './gate-texts.ts';

const maxAgentName = 80;

export function pcName({ pcs }: Pick<Services, 'pcs'>): string {
  return attempt(() => pcs.nameOf()) || 'this PC';
}

export function agentName(
  { agents }: Pick<Services, 'agents'>,
  agent: Pick<GateRequest, 'agentId' | 'agentName'>,
): string {
  return firstChars(agents.get(agent.agentId)?.name || agent.agentName || agent.agentId, maxAgentName);
}

/** `personId`: who is asked, or has answered. */
export function gateNames(
  services: Pick<Services, 'settings' | 'pcs' | 'agents' | 'people'>,
  personId = humanId,
): Names {
  return { person: memberDisplayName(services, personId), pc: pcName(services) };
}
