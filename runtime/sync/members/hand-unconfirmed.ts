import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { CompanyRecords } from './company-records.ts';

/**
 * On a member's PC: what the company took from here has come back under a stamp of its own. Whatever still bears this
 * member's may have been kept from one PC of the company and never have reached the other, so it is offered again.
 */
export async function handUnconfirmed(
  services: Pick<Services, 'db' | 'sync'>,
  company: CompanyRecords,
  to: SyncPeer,
): Promise<void> {
  const { db, sync } = services;
  const own = `${sync.records.self()?.user}.*`;
  const keys = db
    .all<{ k: string; id: string }>(
      `SELECT kind AS k, key AS id FROM sync_units
       WHERE kind IN ('conversations', 'tasks') AND src GLOB ? AND gone = 0 ORDER BY kind`,
      [own],
    )
    .concat(
      [...company.chats(), ...unopenedRooms(services, company)].flatMap((id) => unconfirmedLines(services, id, own)),
    );
  if (keys.length > 0) await sync.links.send(to.id, keys);
}

/** The company opens the room of a task once something is said there. */
function unopenedRooms({ db }: Pick<Services, 'db'>, company: CompanyRecords): string[] {
  return db
    .all<{ id: string }>('SELECT id FROM tasks JOIN conversations USING (id)')
    .flatMap(({ id }) => (company.has({ k: 'tasks', id }) && !company.has({ k: 'conversations', id }) ? id : []));
}

function unconfirmedLines({ db }: Pick<Services, 'db'>, chatId: string, own: string): { k: string; id: string }[] {
  return db.all(
    `SELECT 'messages' AS k, m.id FROM messages m JOIN sync_units u ON u.kind = 'messages' AND u.key = m.id
     WHERE m.conversation_id = ? AND u.src GLOB ? ORDER BY m.seq`,
    [chatId, own],
  );
}
