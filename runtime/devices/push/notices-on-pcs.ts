import { eachField, numberOrUndefined, textOrUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { type NoticeKind, noticeKinds } from '../../../common/notice-kinds.ts';
import type { Notice } from '../../../common/notices.ts';
import type { Device } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';

type Needs = Pick<Services, 'notifications' | 'devices' | 'pcs' | 'bus' | 'log'>;

/** What people are told here about their chats and tasks shows on their other PCs too: they may sit at any of them. */
export function tellOtherPcs({ notifications, devices, pcs, bus, log }: Needs): () => void {
  const tell = async ({ id }: Device, notice: Notice) => {
    try {
      if (devices.isOnline(id)) await devices.call(id, 'notices.show', notice);
    } catch (error) {
      log.debug('notice not shown on another PC', { peer: id, error: errorText(error) });
    }
  };

  devices.register('notices.show', (sent) => {
    const notice = readNotice(sent);
    if (notice) notifications.showHere(notice);
    return { ok: true };
  });
  const stops = [
    notifications.addOtherPcs((notice) => {
      for (const pc of pcs.of(pcs.person())) void tell(pc, notice);
    }),
    // Each of their PCs decides for itself whether it sounds.
    bus.on('person.notice', ({ personId, silent: _, notOnPhones: __, ...notice }) => {
      for (const pc of pcs.of(personId)) void tell(pc, notice);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

function readNotice(sent: unknown): Notice | undefined {
  const { kind, title, body, conversationId, taskId, tag, route, closeAfterMs, unlisted, due, toldIn } = asObject(sent);
  if (!Object.hasOwn(noticeKinds, asText(kind)) || !asText(title)) return undefined;
  return eachField({
    kind: kind as NoticeKind,
    title: asText(title),
    body: asText(body),
    conversationId: textOrUndefined(conversationId),
    taskId: textOrUndefined(taskId),
    tag: textOrUndefined(tag),
    route: textOrUndefined(route),
    closeAfterMs: numberOrUndefined(closeAfterMs),
    unlisted: unlisted === true || undefined,
    due: due === true || undefined,
    toldIn: textOrUndefined(toldIn),
  });
}
