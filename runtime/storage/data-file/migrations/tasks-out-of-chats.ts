/** Tasks that stood in a chat as cards leave it and remember it as their origin. */
export const tasksOutOfChats = `
UPDATE tasks SET space_id = chat.space_id
FROM conversations AS chat
WHERE chat.id = tasks.conversation_id AND tasks.space_id IS NULL;

UPDATE tasks SET
  source = 'chat:' || chat.id,
  source_label = iif(trim(chat.title) = '', 'Chat', 'Chat "' || trim(chat.title) || '"'),
  conversation_id = NULL,
  message_id = NULL
FROM conversations AS chat
WHERE chat.id = tasks.conversation_id AND tasks.source IS NULL
  AND (tasks.message_id IS NULL OR (SELECT kind FROM messages WHERE id = tasks.message_id) = 'task');

UPDATE tasks SET ledger = json_remove(ledger, '$.givenIn')
WHERE json_valid(ledger) AND json_type(ledger, '$.givenIn') IS NOT NULL;
`;
