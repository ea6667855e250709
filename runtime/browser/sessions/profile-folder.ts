import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import { isStamp } from '../../../common/stamps.ts';

export const profilesFolder = 'browser-profiles';

/** What an agent's browser keeps: its sign-ins above all. */
export function profileFolder(data: string, agentId: string): string {
  if (!/^[\w-]{1,64}$/.test(agentId) && !isStamp(agentId)) throwBadRequest('Invalid agent id for a browser profile.');
  return join(data, profilesFolder, agentId);
}
