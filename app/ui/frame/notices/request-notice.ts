import { computed, effect } from '@preact/signals';
import { isRequest } from '../../../../common/records/security-request.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { together } from '../../controls/listen.ts';
import type { StatusNotice } from '../../controls/notices/notices.ts';
import { addNoticeProvider, noticePriority } from '../../controls/notices/notices.ts';
import { closeToasts, toastList } from '../../controls/notices/toasts.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { settingUp } from '../../data/settings.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';
import { canCall } from '../../foundation/link/session.ts';
import { requestsWanted } from '../../foundation/page-signals.ts';
import type { Route } from '../../foundation/routes/route.ts';
import { goTo, route } from '../../foundation/routes/router.ts';

/** The to-dos of the security requests that this person can answer. */
const waiting = computed(() => {
  if (!liveDataShown.value || !canCall('security.answer')) return [];
  return humanTodos.value.filter((task) => isRequest(task) && !isClosedStatus(task.status));
});

/** An agent's step stands still until the person answers, so the notice shows wherever the request itself does not. */
export function startRequestNotice(): () => void {
  return together(addNoticeProvider(requestNotice), effect(closeRequestToasts));
}

/** The toast of a request's to-do would say the same a second time. */
function closeRequestToasts(): void {
  if (toastList.value.length > 0) closeToasts(({ taskId }) => waiting.value.some(({ id }) => id === taskId));
}

function requestNotice(): StatusNotice | undefined {
  const [first, ...others] = waiting.value;
  if (!first || showsTaskList(route.value)) return undefined;
  return {
    id: 'security-request',
    tone: 'warn',
    priority: noticePriority.request,
    text: others.length > 0 ? `${others.length + 1} requests wait for your answer` : first.title,
    actions: [{ label: 'Review', primary: true, run: showRequests }],
  };
}

function showsTaskList(shown: Route): boolean {
  return shown.view === 'tasks' && !shown.task && !shown.date && !settingUp();
}

/** During the first run the Tasks page shows no tasks. */
function showRequests(): void {
  requestsWanted.value = settingUp();
  if (settingUp()) goTo.settings('security');
  else goTo.tasks();
}
