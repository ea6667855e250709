import { contextChangeCounter } from '../../baseline/context-tables.ts';
import type { Migration } from '../../migration.ts';
import { addColumns } from '../add-columns.ts';
import { convertTaskStates } from './convert-task-states.ts';
import { convertToQuests } from './quests/convert-to-quests.ts';

/** An effort that is just what the agent's template used to bring was never the person's choice. */
const templateEffort = `
UPDATE agents SET model_policy = json_remove(model_policy, '$.effort')
WHERE (template, iif(json_valid(model_policy), model_policy ->> 'effort', NULL)) IN (VALUES
  ('ceo-assistant', 'medium'), ('computer-operator', 'high'), ('content-creator', 'medium'),
  ('customer-support', 'medium'), ('designer', 'medium'), ('finance-bookkeeper', 'medium'),
  ('legal-assistant', 'high'), ('marketing-lead', 'high'), ('operations', 'medium'), ('researcher', 'high'),
  ('sales-outreach', 'medium'), ('secretary', 'medium'), ('social-media', 'medium'), ('video-editor', 'high'),
  ('web-developer', 'high'), ('writer', 'high')
);
`;

/** "a:b:c" becomes "a:c"; where two keys then meet, the newer row stays. */
const taskRouteKeys = `
CREATE TEMP TABLE long_route_keys AS
SELECT key, substr(key, instr(key, ':') + 1) AS rest, value, updated_at
FROM kv WHERE ns = 'next_route_task' AND key LIKE '%:%:%';

DELETE FROM kv WHERE ns = 'next_route_task' AND key LIKE '%:%:%';

INSERT INTO kv (ns, key, value, updated_at)
SELECT 'next_route_task', substr(key, 1, instr(key, ':')) || substr(rest, instr(rest, ':') + 1), value, updated_at
FROM long_route_keys WHERE true ORDER BY updated_at
ON CONFLICT (ns, key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at
WHERE excluded.updated_at >= kv.updated_at;

DROP TABLE long_route_keys;
`;

const zero = 'INTEGER NOT NULL DEFAULT 0';

/** What brings data from before the baseline up to it. */
export const oldMigrations: Migration[] = [
  { version: 92, name: 'split-parent-session', sql: addColumns('split_groups', 'parent_session TEXT') },
  {
    version: 93,
    name: 'task-files',
    sql: `
      ${addColumns('tasks', "files TEXT NOT NULL DEFAULT '[]'")}
      UPDATE tasks SET files = kv.value -> 'attachments' FROM kv
      WHERE kv.ns = 'task_quick_post' AND kv.key = tasks.id
        AND json_valid(kv.value) AND json_type(kv.value, '$.attachments') = 'array';
      DELETE FROM kv WHERE ns = 'task_quick_post';`,
  },
  { version: 94, name: 'task-route-keys', sql: taskRouteKeys },
  { version: 95, name: 'account-credits', sql: addColumns('accounts', `credits ${zero}`) },
  { version: 96, name: 'split-temperature', sql: addColumns('splits', 'temperature REAL') },
  { version: 97, name: 'template-effort', sql: templateEffort },
  { version: 98, name: 'wake-mail-origin', sql: addColumns('wakes', 'mail_origin TEXT') },
  { version: 99, name: 'run-mail-origin', sql: addColumns('runs', 'mail_origin TEXT') },
  { version: 100, name: 'run-usage', sql: addColumns('runs', 'cached_tokens INTEGER', 'model_calls INTEGER') },
  { version: 101, name: 'split-chat', sql: addColumns('splits', 'chat TEXT', 'gathered_at INTEGER') },
  {
    version: 102,
    name: 'task-next',
    sql: `
      ${addColumns('tasks', 'next_at INTEGER')}
      CREATE INDEX tasks_next ON tasks (next_at) WHERE next_at IS NOT NULL;`,
    run: convertTaskStates,
  },
  {
    version: 103,
    name: 'secret-uses',
    sql: addColumns('secrets', `uses ${zero}`) + addColumns('secret_groups', `uses ${zero}`),
  },
  { version: 104, name: 'account-extra-usage', sql: addColumns('accounts', `extra_usage ${zero}`) },
  { version: 105, name: 'account-this-pc-only', sql: addColumns('accounts', `this_pc_only ${zero}`) },
  {
    version: 106,
    name: 'media-preview',
    sql: `
      ${addColumns('media', 'preview_file_id TEXT', 'preview_state TEXT')}
      CREATE INDEX media_preview_file ON media (preview_file_id) WHERE preview_file_id IS NOT NULL;`,
  },
  { version: 107, name: 'run-cache-writes', sql: addColumns('runs', 'cache_write_tokens INTEGER') },
  { version: 108, name: 'session-cost-total', sql: addColumns('engine_sessions', 'cost_total REAL', 'cost_ref TEXT') },
  {
    version: 109,
    name: 'session-fold',
    sql: `
      ${addColumns('engine_sessions', 'folded_at INTEGER', 'compacted_at INTEGER')}
      UPDATE context_items SET tokens = (tokens * 3 + 1) / 2;`,
  },
  { version: 110, name: 'quests', run: convertToQuests, foreignKeysOff: true },
  {
    version: 113,
    name: 'agents-move',
    sql: `
      ${addColumns('agents', "homes TEXT NOT NULL DEFAULT '[]'")}
      ${addColumns('context_items', 'pc TEXT', `changed ${zero}`)}
      ${contextChangeCounter}`,
  },
];
