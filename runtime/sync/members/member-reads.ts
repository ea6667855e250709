import { asNumber, asText } from '../../../common/json.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import { colleagueReadsAt, colleagueReadsFrom } from '../../visibility/chat-access.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { agentsVisibleTo } from '../../visibility/visible-agents.ts';

/** Whether the page would show the record to that colleague now. */
export function memberReads(
  services: Pick<Services, 'db' | 'agents' | 'people'>,
  { k, id, s }: Pick<SyncUnitWire, 'k' | 'id'> & Partial<SyncUnitWire>,
  personId: string,
): boolean {
  const { db, agents, people } = services;
  switch (k) {
    case 'conversations':
      return colleagueReadsFrom(db, personId, id) !== undefined;
    case 'messages':
      return colleagueReadsAt(db, personId, asText(s?.conversation_id), asNumber(s?.created_at) ?? 0);
    case 'tasks':
      return colleagueCanSeeTask(db, personId, { id });
    case 'agents': {
      const [reader, agent] = [people.repo.get(personId), agents.get(id)];
      return reader !== undefined && agent !== undefined && agentsVisibleTo(db, reader)(agent);
    }
    default:
      return false;
  }
}
