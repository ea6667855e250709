import { effect, untracked } from '@preact/signals';
import type { EachField } from '../../../common/columns.ts';
import { isUrgentNotice, noticeKinds } from '../../../common/notice-kinds.ts';
import { joinTag, type Notice, type NoticePlace, noticeElsewhere } from '../../../common/notices.ts';
import type { StartNotice } from '../../../common/records/system-info.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { closeToasts, showToast } from '../controls/notices/toasts.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { systemInfo } from '../data/load/store-state.ts';
import { humanTodos, taskRecords } from '../data/tasks/task-store.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { pcName } from '../foundation/pc-text.ts';
import { isPersonHere } from '../foundation/person-here.ts';
import { isOnPc } from '../foundation/platform.ts';
import { route } from '../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../foundation/storage/local-store.ts';
import { leadsSomewhere } from '../settings/leads-somewhere.ts';

const longMs = 10_000;
const startNoticeMaxAgeMs = 6 * hourMs;

/**
 * Shows the runtime's notices as toasts, but none about what is over, nor about what the person is looking at, unless its
 * time has just come.
 */
export function wireRuntimeNotices(): void {
  rpc.on('notify', (notice) => {
    const onScreen = noticeOnScreen(notice);
    const isSeen = onScreen && isPersonHere();
    if (!notice.toast || (isSeen && !notice.due)) return;
    // Where the person is elsewhere, the system's own notice sounds.
    if (notice.due && isPersonHere() && !notice.silent)
      void import('./due-chime.ts').then(({ playDueChime }) => playDueChime());
    // Whoever comes back to the list has yet to see that the time has come.
    const overList = (onScreen && notice.due) || undefined;
    showNotice(notice, overList);
  });
  rpc.on(
    'task.upserted',
    ({ id, status }) => isClosedStatus(status) && closeToasts((toast) => toast.stays === true && toast.taskId === id),
  );
  rpc.on('remote.updated', ({ incoming }) => {
    const asked = new Set(incoming.map(({ id }) => joinTag(id)));
    closeToasts(({ tag = '' }) => tag.startsWith(joinTag('')) && !asked.has(tag));
  });
  rpc.on('task.removed', ({ id }) => closeToasts(({ taskId }) => taskId === id));

  effect(() => {
    void [route.value, humanTodos.value];
    if (isPersonHere()) untracked(() => closeToasts((toast) => !toast.overList && noticeOnScreen(toast)));
  });
  systemInfo.subscribe((info) => info && 'notice' in info && info.notice && showStartNotice(info.notice));
}

type Place = Pick<Notice, 'conversationId' | 'taskId' | 'unlisted' | 'toldIn'>;

function noticeOnScreen({ conversationId, taskId, unlisted, toldIn }: Place): boolean {
  const shown = route.value;
  if (shown.view === 'chat') return [conversationId ?? askedIn(taskId), toldIn].includes(shown.id);
  if (shown.view !== 'tasks') return false;
  if (unlisted) return shown.task === taskId;
  if (shown.task && conversationId) return conversationId === currentChatId.value;
  return taskId !== undefined && (!conversationId || humanTodos.value.some(({ id }) => id === taskId));
}

/** What an agent asks in a chat stands there, and its notice would cover it. */
function askedIn(taskId = ''): string | undefined {
  const task = taskRecords.get(taskId);
  return task?.messageId && task.conversationId;
}

/** Once in each browser, and only while it is news. */
function showStartNotice({ id, text, at, failed, atPc }: StartNotice): void {
  if (atPc && !isOnPc) return;
  if (Date.now() - at > startNoticeMaxAgeMs || readLocal('ot.startNotice') === id) return;
  writeLocal('ot.startNotice', id);
  showToast({ title: text, tone: failed ? 'error' : 'info' }, failed ? 0 : longMs);
}

function showNotice(given: Notice, overList?: true): void {
  const said = isOnPc ? given : noticeElsewhere(given, pcName.value);
  const notice = leadsSomewhere(said.route) ? said : { ...said, body: 'You see to it on the PC', route: undefined };
  const { title, body, conversationId, taskId, unlisted, toldIn, tag } = notice;
  const place = { conversationId, taskId, route: notice.route } satisfies EachField<NoticePlace>;
  const ms = timeOnScreen(notice);
  // What goes by itself may be the very news that the task has ended.
  const stays = ms === 0 || undefined;
  showToast({ title, body, unlisted, toldIn, overList, stays, tag, ...place }, ms);
}

function timeOnScreen({ kind, closeAfterMs = 0, conversationId, taskId, due }: Notice): number | undefined {
  if (due) return 0;
  if (closeAfterMs > 0) return closeAfterMs;
  if (!isUrgentNotice(kind)) return undefined;
  return noticeKinds[kind].stays && (conversationId || taskId) ? 0 : longMs;
}
