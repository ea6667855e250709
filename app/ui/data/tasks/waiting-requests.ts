import { computed } from '@preact/signals';
import { isRequest } from '../../../../common/records/is-request.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { canCall } from '../../foundation/link/session.ts';
import { liveDataShown } from '../load/store-state.ts';
import type { TaskRecord } from './task-records.ts';
import { humanTodos } from './task-store.ts';

/** The to-dos of the security requests that this person can answer. */
export const waitingRequests = computed(() => {
  if (!liveDataShown.value || !canCall('security.answer')) return [];
  return humanTodos.value.filter((task) => isRequest(task) && isOpenTask(task));
});

/** Those whose agent waits in this chat, or in the room of this task: there they stand below the lines. */
export function requestsIn(chatId: string): TaskRecord[] {
  return waitingRequests.value.filter(({ ledger }) => ledger.askedIn === chatId);
}
