import { orderedPair } from '../../../../common/chats/direct-pair.ts';
import { type Conversation, conversationFromRow } from '../../../../common/records/conversation.ts';
import type { Database } from '../../../storage/database.ts';

// The chats `c` in which the members `a` and `b` both are.
const sharedChats = `members a
  CROSS JOIN members b ON b.conversation_id = a.conversation_id AND b.left_at IS NULL
  CROSS JOIN conversations c ON c.id = a.conversation_id
  WHERE a.left_at IS NULL AND NOT COALESCE(c.settings ->> '$.system', 0)`;

const twoMembers = '(SELECT count(*) FROM members WHERE conversation_id = c.id AND left_at IS NULL) = 2';

// When ids move, the two may change places in their order.
const isTheirs = `c.settings ->> '$.direct' = 1 AND CASE WHEN c.settings ->> '$.directPair' IS NULL THEN ${twoMembers}
  ELSE c.settings ->> '$.directPair[0]' IN (a.member_id, b.member_id)
    AND c.settings ->> '$.directPair[1]' IN (a.member_id, b.member_id) END`;

const newestFirst = 'COALESCE(c.last_message_at, c.created_at) DESC, c.created_at DESC';

export function directChatOf(db: Database, a: string, b: string): Conversation | undefined {
  const row = db.get(
    `SELECT c.* FROM ${sharedChats} AND a.member_id = ? AND b.member_id = ? AND ${isTheirs}
     ORDER BY c.archived_at IS NOT NULL, c.last_message_at IS NULL, ${newestFirst} LIMIT 1`,
    orderedPair(a, b),
  );
  return row && conversationFromRow(row);
}

/** Listed chats of exactly these two, from before chats were marked as one-to-one. */
export function twoMemberChats(db: Database, a: string, b: string): Conversation[] {
  return db
    .all(
      `SELECT c.* FROM ${sharedChats} AND a.member_id = ? AND b.member_id = ? AND c.archived_at IS NULL
         AND NOT COALESCE(c.settings ->> '$.hiddenFromList', 0) AND ${twoMembers}
         AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.id)
       ORDER BY ${newestFirst} LIMIT 50`,
      orderedPair(a, b),
    )
    .map(conversationFromRow);
}

/** Everybody who has a one-to-one chat with the owner, and whether it is listed (not archived). */
export function agentsWithDirectChat(db: Database): Map<string, boolean> {
  const rows = db.all(
    `SELECT b.member_id, max(c.archived_at IS NULL) AS listed
     FROM ${sharedChats} AND a.member_id = 'human' AND b.member_id <> 'human' AND ${isTheirs} GROUP BY b.member_id`,
  );
  return new Map(rows.map((row) => [String(row.member_id), row.listed === 1]));
}
