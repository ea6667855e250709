import { toJson } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { parseStamp } from '../../../common/stamps.ts';
import type { Services } from '../../services.ts';
import type { Seat } from './seat.ts';

const namespace = 'lines.told';

/**
 * On a member's PC: a line that nobody wrote on a PC of theirs. The company says that it is the member's own, or what an agent
 * said over there, and could say anything; so here it is the word of whoever leads the company.
 */
export function noteToldLine(
  { kv, clock, chats }: Pick<Services, 'kv' | 'clock' | 'chats'>,
  { k, id, v, s }: SyncUnitWire,
  [here, there]: [Seat, Seat],
): void {
  if (k !== 'messages' || !here.personId || !s || (s.author_id !== humanId && s.author_kind !== 'agent')) return;
  const isOwn = there.personId === here.personId && parseStamp(v)?.user === here.user;
  if (!isOwn && !chats.message(id)) kv.set(namespace, id, true, clock.now());
}

/** Whether one of the lines is such. */
export function wasTold({ db }: Pick<Services, 'db'>, lines: readonly Pick<Message, 'id'>[]): boolean {
  const sql = 'SELECT 1 FROM kv WHERE ns = ? AND key IN (SELECT value FROM json_each(?)) LIMIT 1';
  return lines.length > 0 && db.get(sql, [namespace, toJson(lines.map(({ id }) => id))]) !== undefined;
}
