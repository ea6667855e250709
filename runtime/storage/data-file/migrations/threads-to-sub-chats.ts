/** A thread anchored at a message becomes a plain sub-chat; a thread of a sub-chat moves up beside it. */
export const threadsToSubChats = `
WITH links AS MATERIALIZED (
  SELECT id, settings ->> 'parentId' AS parent_id, json_type(settings, '$.anchorId') IS NOT NULL AS anchored
  FROM conversations WHERE json_valid(settings)
)
UPDATE conversations SET settings = json_remove(
  CASE
    WHEN parent.parent_id IS NOT NULL THEN json_set(settings, '$.parentId', parent.parent_id)
    WHEN thread.parent_id IN (SELECT id FROM conversations) THEN settings
    ELSE json_remove(settings, '$.parentId')
  END,
  '$.anchorId'
)
FROM links AS thread LEFT JOIN links AS parent ON parent.id = thread.parent_id
WHERE thread.id = conversations.id AND thread.anchored;

CREATE INDEX tasks_message ON tasks (message_id) WHERE message_id IS NOT NULL;
`;
