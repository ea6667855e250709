import { humanId, isPersonId } from '../../common/ids.ts';
import type { Services } from '../services.ts';
import { isActivePerson } from '../storage/people-store.ts';

/** The owner, or a colleague who still has access. */
export function isHumanMemberId({ db }: Pick<Services, 'db'>, id: string): boolean {
  return id === humanId || (isPersonId(id) && isActivePerson(db, id));
}

export function isLiveAgentId({ agents }: Pick<Services, 'agents'>, id: string | undefined): id is string {
  const agent = id ? agents.get(id) : undefined;
  return agent !== undefined && agent.archivedAt === undefined;
}
