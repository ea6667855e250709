import { OstrelError } from '../../../../common/errors.ts';
import { askedMethods } from '../../../../common/methods/changing-methods.ts';
import type { ColleagueScope } from '../../../../common/rpc.ts';
import type { RpcHub } from '../../../server/rpc/rpc-hub.ts';
import type { Services } from '../../../services.ts';

/** What members ask of the company from their own PCs. Each is done as if it came from their phone. */
export function registerMembersPeer(services: Services, rpc: Pick<RpcHub, 'call'>): void {
  for (const name of askedMethods)
    services.devices.register(name, async (params, caller) => rpc.call(name, params, scopeOf(services, caller)));
}

function scopeOf({ pcs, people }: Services, deviceId: string): ColleagueScope {
  const pc = pcs.store.get(deviceId);
  const colleague = people.repo.get((pc && pcs.memberAt(pc)) ?? '');
  if (colleague && colleague.status !== 'revoked')
    return { kind: 'person', personId: colleague.id, deviceId, role: colleague.role, secure: true };
  throw new OstrelError('forbidden', 'Only members of the company change its records from their PCs.');
}
