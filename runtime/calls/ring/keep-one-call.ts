import type { Services } from '../../services.ts';
import type { CallRow } from '../log/call-rows.ts';
import type { CallService } from '../log/call-service.ts';
import { sayFirst } from './say-first.ts';

/** The person is in this call, and a chat has one. `others` ring or run, wherever. */
export function keepOneCall(services: Services, calls: CallService, call: CallRow, others: readonly CallRow[]): void {
  const { conversationId: chatId } = call.row;
  const inChat = others.filter(({ row }) => row.conversationId === chatId);
  const at = services.clock.now();
  for (const { row, record } of inChat) {
    const { ring, pc } = record;
    if (!ring || ring.answeredAt !== undefined || !services.pcs.isThisPc(pc)) continue;
    // Who rang them there has them now.
    calls.rows.update(row.id, (now) => ({ ...now, endedAt: at, ring: { ...ring, answeredAt: at } }));
    queueMicrotask(() => sayFirst(services, { chatId, callId: call.record.id }, ring));
  }

  // PCs that did not hear of each other opened one each: the person is where they called last.
  const age = ({ record: { startedAt, id } }: CallRow) => `${startedAt} ${id}`;
  const running = inChat.filter(({ state }) => state === 'running').sort((a, b) => (age(a) < age(b) ? 1 : -1));
  for (const { record } of running.slice(1)) if (calls.holds(record.id)) queueMicrotask(() => calls.leave(record.id));
}
