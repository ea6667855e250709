import { errorText } from '../../../common/errors.ts';
import { noticeKinds } from '../../../common/notice-kinds.ts';
import type { SentNotice } from '../../../common/notices.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { hasReadAll } from '../../org/chats/stores/unread-rooms.ts';
import type { Services } from '../../services.ts';
import { pushPayload } from './push-payload.ts';
import { mustShowNotices } from './subscription.ts';

const maxNotices = 200;

/** Takes a notice off the owner's phones once its chat was read, or its to-do has ended, elsewhere. Gives what ends that. */
export function clearReadNotices({
  notifications,
  bus,
  pwa,
  pcs,
  db,
  log,
}: Pick<Services, 'notifications' | 'bus' | 'pwa' | 'pcs' | 'db' | 'log'>): () => void {
  const lastOf = new Map<string, SentNotice>();
  const clear = async (notice: SentNotice) => {
    const payload = pushPayload(notice);
    const targets = [...(await pwa.push.ownTargets()), ...pwa.push.relayTargets()];
    await pwa.push.push(
      targets.filter(({ data }) => !mustShowNotices(data.endpoint)),
      { ...payload, clear: payload.tag, silent: true },
    );
  };
  const clearOf = (id: string) => {
    const notice = lastOf.get(id);
    if (!notice || !lastOf.delete(id)) return;
    clear(notice).catch((error) => log.debug('notice not cleared', { error: errorText(error) }));
  };
  const stops = [
    notifications.addChannel((notice) => {
      const id = notice.taskId ?? notice.conversationId;
      if (!id) return;
      lastOf.delete(id);
      // Of what no unread line tells, nobody sees when it was read.
      const isFollowed = notice.taskId ? noticeKinds[notice.kind].goesWithTask : !hasReadAll(db, id, pcs.person());
      if (!isFollowed) return;
      lastOf.set(id, notice);
      const [oldest] = lastOf.keys();
      if (lastOf.size > maxNotices && oldest) lastOf.delete(oldest);
    }),
    bus.on('conversation.upserted', ({ id }) => {
      const notice = lastOf.get(id);
      if (notice && !notice.taskId && hasReadAll(db, id, pcs.person())) clearOf(id);
    }),
    bus.on('task.upserted', ({ id, status }) => isClosedStatus(status) && clearOf(id)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
