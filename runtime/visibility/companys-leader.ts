// An agent of the company may work on a member's own PC. What it is told to do, its texts and its tasks come from the
// company, which could write anything there: so whoever leads the company has a part in all that it does on that PC.
import { ownerEntryId } from '../../common/ids.ts';
import type { Task } from '../../common/records/task.ts';
import { threadOf } from '../../common/threads.ts';
import type { Services } from '../services.ts';
import { companyPcOf, originOf } from './company-chats.ts';
import { outsiderReadsFrom } from './outsider-access.ts';
import { colleagueCanSeeTask } from './readable-tasks.ts';

type Needs = Pick<Services, 'db' | 'kv' | 'agents'>;

/** Who stands behind each turn of the agent, whoever spoke. Nobody but on a member's PC. */
export function leaderBehind({ agents }: Pick<Services, 'agents'>, agentId: string): string[] {
  return agents.get(agentId)?.ofCompany ? [ownerEntryId] : [];
}

/** The context in which the agent goes on when nobody but this PC's person and their company speaks to it. */
export function ownThread(services: Pick<Services, 'agents'>, agentId: string): string {
  return threadOf({ colleagues: leaderBehind(services, agentId) });
}

/** The company has its own chats anyway, and hears what its agent is told. `agentId`: who works in the turn. */
export function leaderReadsFrom(services: Needs, agentId: string, chatId: string): number | undefined {
  if (companyPcOf(services, chatId)) return 0;
  const hearers = leaderBehind(services, agentId).length > 0 ? [ownerEntryId, agentId] : [ownerEntryId];
  const times = hearers.flatMap((id) => outsiderReadsFrom(services.db, id, chatId) ?? []);
  return times.length > 0 ? Math.min(...times) : undefined;
}

export function leaderMaySeeFile(services: Needs, agentId: string, fileId: string): boolean {
  const sql = `SELECT conversation_id AS chat, max(created_at) AS at FROM messages
    WHERE attachments <> '[]' AND instr(attachments, ?) GROUP BY conversation_id`;
  const shown = services.db.all<{ chat: string; at: number }>(sql, [fileId.toLowerCase()]);
  return shown.some(({ chat, at }) => at >= (leaderReadsFrom(services, agentId, chat) ?? Infinity));
}

/** The company's tasks, and those that its agent has or gave here. */
export function leaderSeesTask(
  services: Needs & Pick<Services, 'tasks'>,
  agentId: string,
  { id, parentId }: Pick<Task, 'id' | 'parentId'>,
): boolean {
  if (originOf(services, 'tasks', id) || colleagueCanSeeTask(services.db, ownerEntryId, { id })) return true;
  if (leaderBehind(services, agentId).length === 0) return false;
  return [id, parentId].some((one) => {
    const task = one ? services.tasks.repo.get(one) : undefined;
    return task && [task.assigneeId, task.assignedBy, task.createdBy].includes(agentId);
  });
}
