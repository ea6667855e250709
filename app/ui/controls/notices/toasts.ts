import { signal } from '@preact/signals';
import { errorText } from '../../../../common/errors.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { type NoticeAction, noticePriority, type StatusNotice } from './notices.ts';

interface Toast {
  id: number;
  title: string;
  body?: string;
  tone?: 'info' | 'error';
  conversationId?: string;
  taskId?: string;
  tag?: string;
}

const usualMs = 5000;
const errorMs = 10_000;

const toastList = signal<Toast[]>([]);
let lastId = 0;

/** A time of 0 keeps the toast until it is dismissed. */
export function showToast(toast: Omit<Toast, 'id'>, ms = usualMs): void {
  const id = ++lastId;
  toastList.value = [...toastList.peek(), { ...toast, id }];
  if (ms > 0) setTimeout(() => dismissToast(id), ms);
}

/** The title says what did not happen. */
export function toastError(error: unknown, title: string): void {
  showToast({ title, body: errorText(error), tone: 'error' }, errorMs);
}

export function closeToasts(test: (toast: Toast) => boolean): void {
  if (toastList.peek().some(test)) toastList.value = toastList.peek().filter((toast) => !test(toast));
}

export function toastNotices(): StatusNotice[] {
  return toastList.value.toReversed().map((toast) => ({
    id: `toast-${toast.id}`,
    tone: toast.tone ?? 'info',
    text: [toast.title, toast.body].filter(Boolean).join(' · '),
    priority: noticePriority.toast,
    actions: actionsOf(toast),
    onDismiss: () => dismissToast(toast.id),
  }));
}

function actionsOf({ id, conversationId }: Toast): NoticeAction[] {
  if (!conversationId) return [];
  const run = () => {
    goTo.chat(conversationId);
    dismissToast(id);
  };
  return [{ label: 'Open', run }];
}

function dismissToast(id: number): void {
  closeToasts((toast) => toast.id === id);
}
