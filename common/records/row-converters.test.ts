import { expect, test } from 'vitest';
import { agentFromRow } from './agent.ts';
import { conversationFromRow } from './conversation.ts';
import { messageFromRow } from './message.ts';
import { personFromRow } from './person.ts';
import { fileFromRow } from './stored-file.ts';
import { taskFromRow } from './task.ts';

const converters = { agentFromRow, conversationFromRow, fileFromRow, messageFromRow, personFromRow, taskFromRow };

test.each<[keyof typeof converters, Record<string, unknown>, string, unknown]>([
  ['messageFromRow', { meta: '[1]' }, 'meta', {}],
  ['messageFromRow', { mentions: '{' }, 'mentions', []],
  ['messageFromRow', { reply_to: '' }, 'replyTo', undefined],
  ['conversationFromRow', { settings: 'null' }, 'settings', {}],
  ['taskFromRow', { source: null, conversation_id: '1.1.2' }, 'origin', { source: 'chat:1.1.2', label: 'Chat' }],
  ['taskFromRow', { source: 'news', source_label: null }, 'origin', { source: 'news', label: 'news' }],
  ['taskFromRow', { assignee_kind: 'human', assignee_id: 'human' }, 'assigneeId', undefined],
  ['taskFromRow', { assignee_kind: 'agent', assignee_id: 'human' }, 'assigneeId', 'human'],
  ['taskFromRow', { depends_on: '[]' }, 'dependsOn', undefined],
  ['taskFromRow', { at: 0 }, 'at', 0],
  ['agentFromRow', { voice: 'alto' }, 'voice', { name: 'alto' }],
  ['agentFromRow', { person_manager_id: 'per_1', manager_id: '1.1.1' }, 'managerId', 'per_1'],
  ['agentFromRow', { homes: '["", 3]' }, 'homes', undefined],
  ['personFromRow', { status: 'archived' }, 'status', 'revoked'],
  ['personFromRow', { id: 'human', scopes: '{"role":"member"}' }, 'role', 'ceo'],
  [
    'personFromRow',
    { scopes: '{"role":"ceo","spaces":["a","a",1],"startChats":"no","assignAgents":false}' },
    'scopes',
    { spaces: ['a'], startChats: true, assignAgents: false, plans: true },
  ],
  ['fileFromRow', { text_preview: '' }, 'textPreview', undefined],
])('%s of %j gives %s %j', (converter, row, field, value) => {
  const entry = Object.entries(converters[converter](row)).find(([key]) => key === field);
  expect(entry).toEqual(value === undefined ? undefined : [field, value]);
});
