import type { Services } from '../../services.ts';

/** The company gave it to this PC. */
const given = (kind: string, id: string) =>
  `EXISTS (SELECT 1 FROM kv WHERE ns = 'sync.origin' AND kv.key = '${kind}/' || ${id})`;

/** What nobody had to do for a PC to have it is left out: its first Manager, its own to-dos, the programs that it found. */
const things = {
  messages: `author_id = 'human' AND NOT ${given('conversations', 'conversation_id')}`,
  tasks: `created_by <> 'system' AND NOT ${given('tasks', 'tasks.id')}`,
  agents: `template IS NOT 'manager' AND NOT ${given('agents', 'agents.id')}`,
  accounts: `detected = 0 AND NOT ${given('accounts', 'accounts.id')}`,
  secrets: `NOT EXISTS (SELECT 1 FROM accounts WHERE secret_id = secrets.id AND ${given('accounts', 'accounts.id')})`,
  calendar_sources: 'TRUE',
} as const;

/** Whether a member's PC holds anything that is the member's own, and not the company's. */
export function holdsOwnThings({ db, accounts }: Pick<Services, 'db' | 'accounts'>): boolean {
  return Object.entries(things).some(
    ([table, own]) =>
      // The scripted engine brings an account of its own.
      !(accounts.demo && table === 'accounts') && db.get(`SELECT 1 FROM ${table} WHERE ${own} LIMIT 1`) !== undefined,
  );
}
