import { effect, untracked } from '@preact/signals';
import { isUrgentNotice, type Notice } from '../../../../common/notices.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { closeToasts, showToast } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../link/rpc.ts';

const longMs = 10_000;

/** Shows the runtime's notices as toasts, but none about what the person is looking at or what is over. */
export function wireRuntimeNotices(): void {
  rpc.on('notify', (notice) => {
    if (notice.toast && !(noticeOnScreen(notice) && document.hasFocus())) showNotice(notice);
  });
  rpc.on('task.upserted', ({ id, status }) => isClosedStatus(status) && closeToasts(({ taskId }) => taskId === id));
  rpc.on('task.removed', ({ id }) => closeToasts(({ taskId }) => taskId === id));

  const closeThoseOnScreen = () => closeToasts(noticeOnScreen);
  effect(() => {
    if (currentChatId.value) untracked(closeThoseOnScreen);
  });
  addEventListener('focus', closeThoseOnScreen);
}

function noticeOnScreen({ conversationId }: { conversationId?: string }): boolean {
  return conversationId === currentChatId.value;
}

function showNotice(notice: Notice): void {
  const { title, body, conversationId, taskId, tag } = notice;
  showToast({ title, body, conversationId, taskId, tag }, timeOnScreen(notice));
}

function timeOnScreen({ kind, closeAfterMs = 0, conversationId, taskId }: Notice): number | undefined {
  if (closeAfterMs > 0) return closeAfterMs;
  if (!isUrgentNotice(kind)) return undefined;
  return kind !== 'important' && (conversationId || taskId) ? 0 : longMs;
}
