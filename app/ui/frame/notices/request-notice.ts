import { securityOrigin } from '../../../../common/records/security-request.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { StatusNotice } from '../../controls/notices/notices.ts';
import { noticePriority } from '../../controls/notices/notices.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';
import { canCall } from '../../foundation/link/session.ts';
import { requestsWanted } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';

/** An agent's step stands still until the person answers, so this shows wherever they are. */
export function requestNotice(): StatusNotice | undefined {
  if (!liveDataShown.value || !canCall('security.answer')) return undefined;
  const [first, ...others] = humanTodos.value.filter(
    ({ origin, status }) => origin?.source === securityOrigin.source && !isClosedStatus(status),
  );
  if (!first) return undefined;
  return {
    id: 'security-request',
    tone: 'warn',
    priority: noticePriority.request,
    text: others.length > 0 ? `${others.length + 1} requests wait for your answer` : first.title,
    actions: [{ label: 'Review', primary: true, run: showRequests }],
  };
}

function showRequests(): void {
  requestsWanted.value = true;
  goTo.settings('security');
}
