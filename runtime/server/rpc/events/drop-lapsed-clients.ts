import { isPlainObject } from '../../../../common/json.ts';
import { rightsFingerprint } from '../../../rpc/callers/colleague-events.ts';
import type { Services } from '../../../services.ts';
import type { AttachedClient } from '../attached-client.ts';
import { textIn } from './topics.ts';

/** Ends the connections whose access this event takes away or changes, before they hear of it. */
export function dropLapsedClients(
  { people }: Services,
  clients: Set<AttachedClient>,
  event: string,
  data: unknown,
): void {
  // Every client holds chats, topics and perhaps its own scope by id.
  if (event === 'ids.moved') for (const client of clients) client.drop();
  const id = textIn(data, 'id');
  if (event === 'device.upserted' && isPlainObject(data) && (data.status === 'revoked' || data.revokedAt)) {
    for (const client of clients) if ('deviceId' in client.scope && client.scope.deviceId === id) client.drop();
  }
  if (event !== 'person.upserted' && event !== 'person.removed' && event !== 'settings.updated') return;
  for (const client of clients) {
    const { scope, rights } = client;
    if (scope.kind !== 'person') continue;
    if (!people.isLive(scope) || (scope.personId === id && rights !== rightsFingerprint(people.get(id)))) client.drop();
  }
}
