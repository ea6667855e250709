import { ifBuilt, refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';

/** The other PC that holds an agent, while that PC is offline. */
export function offlineHomePc({ devices }: Services, _agentId: string): { name: string } | undefined {
  return ifBuilt(devices) ? refuseNotBuilt('offlineHomePc') : undefined;
}
