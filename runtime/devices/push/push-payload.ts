import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Notice, NoticePlace, SentNotice } from '../../../common/notices.ts';
import { cutText } from '../../../common/text/cut-text.ts';

/** What the service worker shows of a notice. */
export function pushPayload(notice: Notice & Partial<SentNotice>): JsonObject {
  const { kind, title, body, conversationId, taskId, id, closeAfterMs = 0, silent } = notice;
  return dropUndefined({
    kind,
    conversationId,
    taskId,
    id,
    ...targetOf(notice),
    title: cutText(title, 120),
    body: cutText(body, 240),
    closeAfterMs: closeAfterMs > 0 ? closeAfterMs : undefined,
    silent: silent || undefined,
  });
}

export function chatTarget(conversationId: string): { url: string; tag: string } {
  return { url: `/#/chat/${encodeURIComponent(conversationId)}`, tag: `chat:${conversationId}` };
}

function targetOf({
  kind,
  tag,
  conversationId,
  taskId,
  route = '',
  ...others
}: Pick<Notice, 'kind' | 'tag' | keyof NoticePlace>): { url: string; tag: string } {
  others satisfies NothingElse;
  const chat = conversationId ? chatTarget(conversationId) : undefined;
  const page = /^#\/[\w%./-]{1,200}$/.test(route) ? `/${route}` : undefined;
  return {
    url: page ?? chat?.url ?? '/#/tasks',
    tag: tag ?? (taskId ? `todo:${taskId}` : (chat?.tag ?? `ostrel:${kind}`)),
  };
}
