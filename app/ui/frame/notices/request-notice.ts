import { effect, signal } from '@preact/signals';
import { askQuestion } from '../../../../common/tasks/cards/card-texts.ts';
import { together } from '../../controls/listen.ts';
import type { StatusNotice } from '../../controls/notices/notices.ts';
import { addNoticeProvider, noticePriority } from '../../controls/notices/notices.ts';
import { closeToasts, toastList } from '../../controls/notices/toasts.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { settingUp } from '../../data/settings.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { waitingRequests } from '../../data/tasks/waiting-requests.ts';
import { requestsWanted } from '../../foundation/page-signals.ts';
import type { Route } from '../../foundation/routes/route.ts';
import { goTo, route } from '../../foundation/routes/router.ts';

/** The requests whose notice was closed. They go on waiting among the tasks. */
const closed = signal<readonly string[]>([]);

/** An agent's step stands still until the person answers, so the notice shows wherever the request itself does not. */
export function startRequestNotice(): () => void {
  return together(addNoticeProvider(requestNotice), effect(closeRequestToasts));
}

/** The toast of a request's to-do would say the same a second time. */
function closeRequestToasts(): void {
  if (toastList.value.length > 0) closeToasts(({ taskId }) => waitingRequests.value.some(({ id }) => id === taskId));
}

function requestNotice(): StatusNotice | undefined {
  const elsewhere = waitingRequests.value.filter(({ ledger }) => ledger.askedIn !== currentChatId.value);
  const [first, ...others] = elsewhere.filter(({ id }) => !closed.value.includes(id));
  if (!first || showsTaskList(route.value)) return undefined;
  return {
    id: 'security-request',
    tone: 'warn',
    priority: noticePriority.request,
    text: others.length > 0 ? `${others.length + 1} requests wait for your answer` : askQuestion(first),
    onDismiss: () => (closed.value = elsewhere.map(({ id }) => id)),
    actions: [{ label: 'Review', primary: true, run: () => showRequests(first, others.length) }],
  };
}

function showsTaskList(shown: Route): boolean {
  return shown.view === 'tasks' && !shown.task && !shown.date && !settingUp();
}

/**
 * One question is answered in the chat where its agent waits, several are on the Tasks page. During the first run that page
 * shows no tasks.
 */
function showRequests({ ledger: { askedIn = '' } }: TaskRecord, others: number): void {
  const inChat = others === 0 && chatsById.has(askedIn);
  requestsWanted.value = !inChat && settingUp();
  if (inChat) goTo.chat(askedIn);
  else if (settingUp()) goTo.settings('security');
  else goTo.tasks();
}
