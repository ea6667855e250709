import type { Services } from '../services.ts';

export function isPrivateSpace({ agents }: Pick<Services, 'agents'>, id: string | undefined): boolean {
  return id !== undefined && agents.spaces.get(id)?.kind === 'private';
}
