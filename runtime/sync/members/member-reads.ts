import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { asNumber, asText, type JsonObject } from '../../../common/json.ts';
import { messageFromRow } from '../../../common/records/message.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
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
      return s !== undefined && s !== null && readsLine(db, personId, s);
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

/** Whoever comes into the chat while a call runs there may join that, and needs its record. */
function readsLine(db: Database, personId: string, state: JsonObject): boolean {
  const chatId = asText(state.conversation_id);
  if (colleagueReadsAt(db, personId, chatId, asNumber(state.created_at) ?? 0)) return true;
  const call = state.kind === 'status' ? callRecordOf(messageFromRow(state)) : undefined;
  const from = call && colleagueReadsFrom(db, personId, chatId);
  return from !== undefined && from < (call?.endedAt ?? Infinity);
}
