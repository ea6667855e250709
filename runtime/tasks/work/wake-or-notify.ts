import { humanId, isPersonId } from '../../../common/ids.ts';
import type { LastingNotice } from '../../../common/notices.ts';
import type { Services } from '../../services.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import type { WakeRequest } from '../wakes/wake.ts';

export interface WorkWake
  extends Pick<WakeRequest, 'reason' | 'note' | 'taskId' | 'conversationId' | 'wokenBy' | 'dueAt'> {
  /** Wakes with the same key become one; by default those about the same task. */
  key?: string;
}

/** The one way to tell somebody about work: a wake reaches a live agent, a notice a person, and nobody else. */
export function wakeOrNotify(
  services: Pick<Services, 'db' | 'agents' | 'wakes' | 'notifications'>,
  memberId: string,
  item: WorkWake | LastingNotice,
): void {
  if ('reason' in item) {
    const { key = item.taskId && `task:${item.taskId}`, ...wake } = item;
    if (isLiveAgentId(services, memberId)) services.wakes.wake({ ...wake, agentId: memberId, coalesceKey: key });
  } else if (memberId === humanId || isPersonId(memberId)) {
    services.notifications.notify({ person: memberId }, item);
  }
}
