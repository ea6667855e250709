import { errorText } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { SentNotice } from '../../../common/notices.ts';
import type { Services } from '../../services.ts';
import { chatTarget, pushPayload } from './push-payload.ts';
import { mustShowNotices } from './subscription.ts';

const maxChats = 200;

/** Takes a chat's notice off the owner's phones once the chat was read elsewhere. Gives the function that ends it. */
export function clearReadNotices({
  notifications,
  bus,
  pwa,
  log,
}: Pick<Services, 'notifications' | 'bus' | 'pwa' | 'log'>): () => void {
  const lastOf = new Map<string, SentNotice>();
  const clear = async (chatId: string, notice: SentNotice) => {
    const { tag, url } = chatTarget(chatId);
    const targets = [...(await pwa.push.ownTargets()), ...pwa.push.relayTargets()];
    const payload = { ...pushPayload(notice), clear: tag, tag, url, silent: true };
    await pwa.push.push(
      targets.filter(({ data }) => !mustShowNotices(data.endpoint)),
      payload,
    );
  };
  const stops = [
    notifications.addChannel((notice) => {
      const { conversationId, taskId } = notice;
      if (!conversationId || taskId) return;
      lastOf.delete(conversationId);
      lastOf.set(conversationId, notice);
      const [oldest] = lastOf.keys();
      if (lastOf.size > maxChats && oldest) lastOf.delete(oldest);
    }),
    bus.on('conversation.upserted', ({ id, lastSeq, members }) => {
      const notice = lastOf.get(id);
      const readSeq = members.find(({ memberId }) => memberId === humanId)?.readSeq ?? 0;
      if (!notice || readSeq < lastSeq) return;
      lastOf.delete(id);
      clear(id, notice).catch((error) => log.debug('notice not cleared', { error: errorText(error) }));
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
