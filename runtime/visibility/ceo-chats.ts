import type { Database } from '../storage/database.ts';

/**
 * Over `conversations c`. A CEO reads the company's chats without being a member. Not the company's are one-to-one
 * chats (also once one of the two has left), chats among colleagues, the app's own, task rooms, and whatever lies in
 * a private space.
 */
export const openToCeo = `NOT EXISTS (SELECT 1 FROM spaces WHERE id = c.space_id AND kind = 'private')
  AND NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.id)
  AND NOT EXISTS (SELECT 1 FROM json_each(c.settings)
    WHERE key IN ('direct', 'wasDirect', 'peopleChat', 'system') AND value IS NOT 0)`;

/** Over `people p`. */
export const isActiveCeo = `(p.status <> 'revoked' AND json_valid(p.scopes) AND p.scopes ->> '$.role' IS 'ceo')`;

export function ceoSeesChat(db: Database, chatId: string): boolean {
  return db.get(`SELECT 1 FROM conversations c WHERE id = ? AND ${openToCeo}`, [chatId]) !== undefined;
}
