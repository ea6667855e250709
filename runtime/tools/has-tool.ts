import { attempt } from '../../common/attempt.ts';
import type { Services } from '../services.ts';

/** For a text that would send an agent to a tool. */
export function hasTool(services: Services, name: string): boolean {
  return attempt(() => services.tools.get(name)) !== undefined;
}
