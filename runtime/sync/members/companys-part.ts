import { humanId, systemId } from '../../../common/ids.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { forgetGrantsWith } from '../../security/lasting-grants/lasting-grants.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { ownNumbers } from '../../storage/numbers/device-numbers.ts';
import { suspendMarking } from '../../storage/sync-units/mark-changes.ts';
import { anyClosed } from '../../storage/task-statuses.ts';
import { TasksRepo } from '../../tasks/store/tasks-repo.ts';
import { removeSyncedAccount } from '../kinds/tables/remove-synced-account.ts';
import { CompanyRecords } from './company-records.ts';
import { keepsCompany } from './seat.ts';
import { isWithCompany } from './to-company.ts';

type Needs = Pick<Services, 'clock' | 'kv' | 'numbers' | 'chats' | 'tasks' | 'devices' | 'workStop' | 'people'>;

const kinds = ['conversations', 'tasks', 'agents'];

/** Whether this PC joined a company as a member's: then only what came from the company is the company's here. */
export function isMembersPc(db: Database): boolean {
  const self = ownNumbers(db);
  return self !== undefined && !keepsCompany(db, self.device);
}

/** On a member's PC: whether the id is that of a chat, line, task, agent or person of the company. */
export function isOfCompany(services: Needs, id: string): boolean {
  const { chats, numbers, people } = services;
  const company = new CompanyRecords(services);
  if (kinds.some((k) => company.has({ k, id }))) return true;
  const chatId = chats.message(id)?.conversationId ?? id;
  if (company.has({ k: 'conversations', id: chatId }) || isWithCompany(services, company, chatId)) return true;
  return id !== humanId && numbers.userOf(id)?.kind === 'human' && !people.repo.get(id);
}

/** Whether nobody would get what is written there: this PC was removed from the company. On a member's, the rest goes on. */
export function isClosedHere(services: Needs, id: string): boolean {
  const { workStop } = services;
  return workStop.isClosed || (workStop.isRemoved && isOfCompany(services, id));
}

/** For a member's PC that was removed: the company's agents go on there, and its accounts are no longer used here. */
export function leaveCompanysPart(
  services: Pick<
    Services,
    'db' | 'clock' | 'log' | 'paths' | 'host' | 'outside' | 'kv' | 'pcs' | 'sync' | 'agents' | 'accounts' | 'turns'
  >,
): void {
  const { clock, kv, agents, pcs, log, turns } = services;
  const stop = { by: systemId, at: clock.now(), kind: 'pcRemoved' } as const;
  for (const { key, value } of kv.list<string>('sync.origin', 'agents/')) {
    const id = key.slice('agents/'.length);
    for (const { agentId, runId } of turns.activity())
      if (agentId === id) void guardedAsync(log, "the company's agent works on", () => turns.cancelRun(runId, stop));
    const leave = () => void (agents.get(id) && !pcs.agentElsewhere(id) && agents.update(id, { deviceId: value }));
    guarded(log, "the company's agent not left", leave, { agentId: id });
    // Let in again, its person is asked anew.
    guarded(log, "grants of the company's agent not forgotten", () => forgetGrantsWith(services, id));
  }
  for (const { key } of kv.list('sync.origin', 'accounts/'))
    void removeSyncedAccount(services, key.slice('accounts/'.length));
}

const ofCompany = (kind: string, id: string) =>
  `EXISTS (SELECT 1 FROM kv WHERE ns = 'sync.origin' AND kv.key = '${kind}/' || ${id})`;

/**
 * The company lets the member in again: what it had given comes anew, for some of it was taken away meanwhile, there or here.
 * Until it does, the member is in none of its chats and has none of its tasks to do: as somebody new, they never will be.
 */
export function awaitCompanysPart(db: Database, former: number, now: number): void {
  const self = ownNumbers(db);
  if (!self) return;
  const marking = suspendMarking(db);
  try {
    db.run(
      `UPDATE members SET left_at = max(?, joined_at + 1)
         WHERE member_id = ? AND left_at IS NULL AND ${ofCompany('conversations', 'conversation_id')}`,
      [now, humanId],
    );
    db.run(
      `UPDATE conversations SET archived_at = ? WHERE archived_at IS NULL AND ${ofCompany('conversations', 'id')}`,
      [now],
    );
    const tasks = new TasksRepo(db);
    const open = `SELECT id FROM tasks WHERE status NOT IN ${anyClosed} AND ${ofCompany('tasks', 'id')}`;
    for (const { id } of db.all(open)) tasks.delete(String(id));
  } finally {
    marking.resume();
  }
  for (const kind of ['accounts', 'conversations', 'tasks'])
    db.run(`DELETE FROM sync_units WHERE kind = ? AND ${ofCompany(kind, 'sync_units.key')}`, [kind]);
  db.run('DELETE FROM sync_seen WHERE device = ? AND src NOT GLOB ?', [self.device, `${former}.*`]);
}
