import type { SqlValue } from '../storage/database.ts';

/** The rows of the media library; conditions name the `media` table `m` and `files` `f`. */
export const mediaSelect = `
  SELECT m.file_id, m.conversation_id, m.kind, m.mime, m.name, m.width, m.height, m.duration_ms, m.pages,
    m.description, m.tags, m.described_by, m.described_at, m.created_at, m.updated_at, f.size, m.preview_file_id
  FROM media m JOIN files f ON f.id = m.file_id`;

const seenByAgent = `(
  m.conversation_id IN (SELECT conversation_id FROM members WHERE member_id = ? AND left_at IS NULL)
  OR (coalesce(m.conversation_id, '') = '' AND m.described_by IS NOT NULL))`;

/** An agent sees the media of its chats, and described media of no chat. Everybody else sees all. */
export function mediaVisibility(caller: { kind: string; id?: string }): { sql: string; params: SqlValue[] } {
  return caller.kind === 'agent' ? { sql: seenByAgent, params: [caller.id ?? null] } : { sql: '1', params: [] };
}
