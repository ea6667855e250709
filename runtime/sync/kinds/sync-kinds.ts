import type { Services } from '../../services.ts';
import { ContextRecordKind } from '../ledger/record-kind.ts';
import type { SyncKind } from './sync-kind.ts';
import { tableKinds } from './tables/table-kinds.ts';

/**
 * Everything that the company's devices share, in the order in which it is sent and applied: users, devices, files, spaces,
 * people, conversations, agents, tasks, schedules, accounts, messages, chat_notes, knowledge, reads, record, secrets,
 * settings, tabs, readings, logins, file, home, browser, vapid, push.
 */
export function syncKinds(services: Services): SyncKind[] {
  return [...tableKinds(services), new ContextRecordKind(services)];
}
