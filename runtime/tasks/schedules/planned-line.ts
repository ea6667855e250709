import type { Schedule } from '../../../common/records/schedule.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import type { Services } from '../../services.ts';

/** One planned time is one line, whichever PC posts it and however often, but for lines that came too early. */
export function plannedClientId({ chats }: Services, chatId: string, scheduleId: string, plannedAt: number): string {
  let clientId = `sch:${scheduleId}:${plannedAt}`;
  for (;;) {
    const line = chats.messageStore.sent(chatId, clientId);
    if (!line || line.meta.plannedAt !== undefined) return clientId;
    clientId += ':again';
  }
}

/** A wrong clock posted a line of many long before its time. It stays, and no PC takes it for the one that is still to come. */
export function letComeAgain(
  services: Services,
  { id, kind, spec, conversationId }: Schedule,
  plannedAt: number,
): void {
  const { chats, bus } = services;
  if (kind !== 'message' || !conversationId || isOnceSpec(spec)) return;
  const line = chats.messageStore.sent(conversationId, plannedClientId(services, conversationId, id, plannedAt));
  if (!line) return;
  const { plannedAt: _, ...meta } = line.meta;
  const early = { ...line, meta };
  chats.messageStore.update(early);
  bus.emit('message.updated', early);
}
