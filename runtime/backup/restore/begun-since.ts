import { humanId } from '../../../common/ids.ts';
import { closedStatuses } from '../../../common/tasks/task-state.ts';

/** Of the data file that a restore replaces, everybody but the owner. */
export const colleagues = `(SELECT id FROM previous.people WHERE id <> '${humanId}')`;
const closed = `(${closedStatuses.map((status) => `'${status}'`)})`;
/** Ids move when PCs are merged, and the time at which something began does not. */
const since = (kind: string) => `SELECT '${kind}' AS kind, id AS key FROM previous.${kind}
  WHERE id NOT IN (SELECT id FROM main.${kind}) AND created_at NOT IN (SELECT created_at FROM main.${kind})`;
const isSince = (kind: string, id = 'id') => `${id} IN (SELECT key FROM begun WHERE kind = '${kind}')`;

/** Who no longer goes on with a task, or had done it before they heard that it had changed hands. */
const saysOfWork = "meta ->> '$.status.details.from'";

/**
 * What a restore of the whole company does with all that was `begun` since the backup, for colleagues' PCs have it too. A chat
 * in which a colleague has written since `stays` as it is now, and so does a task that they made or did, with all that belongs
 * to either. The rest is gone for everybody, unless another PC of the company brings it back.
 */
export const listBegunSince = `
  CREATE TEMP TABLE begun AS ${['conversations', 'tasks', 'agents'].map(since).join(' UNION ALL ')};
  INSERT INTO begun SELECT 'messages', id FROM previous.messages WHERE id NOT IN (SELECT id FROM main.messages)
    AND (conversation_id IN (SELECT id FROM main.conversations) OR ${isSince('conversations', 'conversation_id')});
  CREATE TEMP TABLE their_tasks AS SELECT id, conversation_id FROM previous.tasks
    WHERE ${isSince('tasks')} AND (created_by IN ${colleagues} OR (assignee_id IN ${colleagues} AND status IN ${closed}));
  CREATE TEMP TABLE their_chats AS
    SELECT id FROM previous.conversations WHERE ${isSince('conversations')} AND created_by IN ${colleagues}
    UNION SELECT conversation_id FROM previous.messages WHERE ${isSince('messages')}
      AND (author_id IN ${colleagues} OR ${saysOfWork} IN ${colleagues})
    UNION SELECT conversation_id FROM their_tasks WHERE conversation_id IS NOT NULL;
  CREATE TEMP TABLE stays AS
    WITH RECURSIVE live (id, parent_id) AS (
      SELECT id, parent_id FROM previous.tasks WHERE ${isSince('tasks')}
        AND (id IN (SELECT id FROM their_tasks UNION SELECT id FROM their_chats) OR conversation_id IN their_chats)
      UNION SELECT t.id, t.parent_id FROM live JOIN previous.tasks t ON t.id = live.parent_id OR t.parent_id = live.id
        WHERE ${isSince('tasks', 't.id')})
    SELECT 'tasks' AS kind, id AS key FROM live
    UNION ALL SELECT 'conversations', id FROM their_chats WHERE ${isSince('conversations')}
    UNION ALL SELECT 'messages', id FROM previous.messages
      WHERE ${isSince('messages')} AND conversation_id IN their_chats;`;

export const dropLists = ['begun', 'their_tasks', 'their_chats', 'stays']
  .map((name) => `DROP TABLE temp.${name};`)
  .join('');
