import { setTimeout as sleep } from 'node:timers/promises';
import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { originOf } from '../../visibility/company-chats.ts';
import { CompanyRecords } from './company-records.ts';
import { isForCompany } from './to-company.ts';

const longestMs = 5 * secondMs;
const lookMs = 50;

/**
 * On a member's PC: a chat or task that the company has yet to take up, or one that it has just made and that is still on its
 * way here. Gives the company's PC through which it goes once that has it; nothing for any other record.
 */
export async function onceTaken(
  services: Pick<
    Services,
    'clock' | 'kv' | 'numbers' | 'pcs' | 'sync' | 'agents' | 'chats' | 'tasks' | 'devices' | 'people'
  >,
  id: string,
): Promise<string | undefined> {
  const { chats, clock, devices, pcs, sync, tasks } = services;
  const isHere = tasks.repo.get(id) !== undefined || chats.get(id) !== undefined;
  if (isHere && !isForCompany(services, new CompanyRecords(services), id)) return undefined;
  if (!pcs.ofCompany().some((pc) => devices.isOnline(pc.id))) return undefined;
  void sync.links.flush();
  for (const end = clock.now() + longestMs; clock.now() < end; await sleep(lookMs)) {
    const pcId = originOf(services, 'tasks', id) ?? originOf(services, 'conversations', id);
    if (pcId) return pcId;
  }
  return undefined;
}
