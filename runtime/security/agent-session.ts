import { OstrelError } from '../../common/errors.ts';
import type { ChangeAuthor } from '../../common/records/security-change.ts';
import type { CallerScope } from '../../common/rpc.ts';
import type { Services } from '../services.ts';
import { isLiveAgentId } from '../visibility/member-ids.ts';
import { agentName } from './gate/gate-names.ts';

/** The agent that may change a Trust AI agreement under its own name; "forbidden" for every other caller. */
export function agentSessionOf({
  scope,
  services,
}: {
  scope: CallerScope;
  services: Pick<Services, 'security' | 'agents'>;
}): ChangeAuthor {
  const id = scope.kind === 'owner' && !scope.person && !scope.main ? scope.agentId : undefined;
  if (!id || services.security.current().mode !== 'trust') {
    throw new OstrelError('forbidden', 'A named local agent session changes agreements only in Trust AI mode.');
  }
  if (!isLiveAgentId(services, id)) {
    throw new OstrelError('forbidden', 'The local agent is archived or no longer known.');
  }
  return { kind: 'agent', id, name: agentName(services, { agentId: id }) };
}
