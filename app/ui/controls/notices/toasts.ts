import { signal } from '@preact/signals';
import { errorText } from '../../../../common/errors.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { NoticePlace } from '../../../../common/notices.ts';
import { parseRoute, type Route, routeHash } from '../../foundation/routes/route.ts';
import { navigate, route } from '../../foundation/routes/router.ts';
import { type NoticeAction, noticePriority, type StatusNotice } from './notices.ts';

/** "Open" leads to the chat, else to the task, else to the route, which is a hash. */
interface Toast extends NoticePlace {
  id: number;
  title: string;
  body?: string;
  tone?: 'info' | 'error';
  /** As of the notice that it shows. */
  unlisted?: true;
  toldIn?: string;
  /** It tells more than what the person is looking at. */
  overList?: true;
  /** Until its task is over, or the person closes it. */
  stays?: true;
  action?: Pick<NoticeAction, 'label' | 'run'>;
  /** The person closed it without its action. */
  onDismiss?(): unknown;
  /** A toast takes the place of those with its tag. */
  tag?: string;
}

const usualMs = 5000;
const errorMs = 10_000;
/** For a toast that offers to take something back. */
export const undoMs = 10_000;

export const toastList = signal<Toast[]>([]);
let lastId = 0;

/** A time of 0 keeps the toast until it is dismissed. */
export function showToast(toast: Omit<Toast, 'id'>, ms = usualMs): void {
  const id = ++lastId;
  closeToasts((shown) => (toast.tag ? shown.tag === toast.tag : repeats(toast, shown)));
  toastList.value = [...toastList.peek(), { ...toast, id }];
  if (ms > 0) setTimeout(() => dismissToast(id), ms);
}

/** Each action is about its own case, whatever the words. */
function repeats(toast: Omit<Toast, 'id'>, shown: Toast): boolean {
  return !shown.action && !shown.onDismiss && JSON.stringify({ ...toast, id: shown.id }) === JSON.stringify(shown);
}

/** The title says what did not happen. */
export function toastError(error: unknown, title = 'That did not work'): void {
  showToast({ title, body: errorText(error), tone: 'error' }, errorMs);
}

/** The action's result; after a failure nothing, and a notice. */
export async function runOrNotify<Result>(
  action: () => Result | Promise<Result>,
  failureTitle?: string,
): Promise<Result | undefined> {
  try {
    return await action();
  } catch (error) {
    toastError(error, failureTitle);
    return undefined;
  }
}

function dismissToast(id: number): void {
  closeToasts((toast) => toast.id === id);
}

export function closeToasts(test: (toast: Toast) => boolean): void {
  if (toastList.peek().some(test)) toastList.value = toastList.peek().filter((toast) => !test(toast));
}

export function toastNotices(): StatusNotice[] {
  // Who has come to the place that a toast leads to has no more use for it.
  const isNews = ({ tone, overList, route: place }: Toast) =>
    tone === 'error' || overList || place !== routeHash(route.value);
  return toastList.value
    .filter(isNews)
    .reverse()
    .map((toast) => ({
      id: `toast-${toast.id}`,
      tone: toast.tone ?? 'info',
      text: [toast.title, toast.body].filter(Boolean).join(' · '),
      priority: noticePriority.toast,
      actions: actionsOf(toast),
      onDismiss() {
        toast.onDismiss?.();
        dismissToast(toast.id);
      },
    }));
}

function actionsOf(toast: Toast): NoticeAction[] {
  const place = placeOf(toast);
  const open = place && { label: 'Open', run: () => navigate(place) };
  return [toast.action, open]
    .filter((action) => action !== undefined)
    .map(({ label, run }) => ({
      label,
      async run() {
        await run();
        dismissToast(toast.id);
      },
    }));
}

function placeOf({ conversationId, taskId, route, ...others }: NoticePlace): Route | undefined {
  others satisfies NothingElse;
  if (conversationId) return { view: 'chat', id: conversationId };
  if (taskId) return { view: 'tasks', task: taskId };
  return route ? parseRoute(route) : undefined;
}
