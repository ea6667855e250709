import { fitsOnPhone } from '../../../../common/devices/phone-copy.ts';
import { asNumber, asText } from '../../../../common/json.ts';
import type { Unit } from './unit.ts';

/**
 * Parts what the phone keeps from what has aged. A PC sends a chat's row when the chat changes, and not with each line: so
 * when the last line goes, the row notes when it was said. `changed` are such chats.
 */
export function letGo(units: readonly Unit[], now: number): { kept: Unit[]; aged: Unit[]; changed: Set<Unit> } {
  const kept = units.filter((unit) => fitsOnPhone(unit, now));
  const aged = units.filter((unit) => !fitsOnPhone(unit, now));
  const chats = new Map(kept.flatMap((unit) => (unit.k === 'conversations' ? [[unit.id, unit]] : [])));
  const changed = new Set<Unit>();
  for (const { k, s } of aged) {
    const chat = k === 'messages' && !s?.silent ? chats.get(asText(s?.conversation_id)) : undefined;
    const saidAt = asNumber(s?.created_at) ?? 0;
    if (!chat?.s || saidAt <= (asNumber(chat.s.last_message_at) ?? 0)) continue;
    chat.s.last_message_at = saidAt;
    changed.add(chat);
  }
  return { kept, aged, changed };
}
