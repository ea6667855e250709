import { callStateAt, isCallOpen } from '../../../../common/calls/call-state.ts';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { dayMonth } from '../../../../common/time/format-time.ts';
import { addDays, localDate } from '../../../../common/time/local-time.ts';
import { weekdayName } from '../../../../common/time/week.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { callStateLine, ringReason } from '../labels/call-record-texts.ts';
import { chatVariant } from './call-chats.ts';
import { isUnseenMissed } from './recent-calls.ts';

export interface CalledChat {
  conversationId: string;
  variant: 'bar' | 'row';
  count: number;
  last: RecentCall;
  state: RecentCall['state'];
  line: string;
  /** Why somebody rings, or rang in vain. */
  reason?: string;
  /** An agent rang. */
  incoming: boolean;
  unseen: boolean;
}

interface CallDay {
  title: string;
  entries: CalledChat[];
}

/** The chats with calls, by the day of the last one. Those where a call rings or runs come first. */
export function recentByDay(
  calls: readonly RecentCall[],
  chatOf: (id: string) => Chat | undefined,
  now: number,
  { title, query = '', seenAt }: { title(id: string, last: RecentCall): string; query?: string; seenAt: number },
): CallDay[] {
  const byChat = new Map<string, RecentCall[]>();
  for (const call of [...calls].sort((a, b) => b.startedAt - a.startedAt))
    byChat.set(call.conversationId, [...(byChat.get(call.conversationId) ?? []), call]);
  const entries = [...byChat].flatMap(([conversationId, all]): CalledChat[] => {
    const last = all[0] as RecentCall;
    if (!isFoundIn(query, title(conversationId, last))) return [];
    const variant = chatVariant(chatOf(conversationId), last);
    // Nobody can join it from here.
    const state = last.lost ? 'ended' : callStateAt(last, now);
    const unseen = all.some((call) => isUnseenMissed(call, seenAt));
    const line = callStateLine(last, now, last.lost);
    const reason = ringReason(last, now);
    return [{ conversationId, variant, count: all.length, last, state, line, reason, incoming: !!last.ring, unseen }];
  });
  const isOpen = ({ state }: CalledChat) => isCallOpen(state);
  const days: CallDay[] = [];
  for (const entry of [...entries.filter(isOpen), ...entries.filter((other) => !isOpen(other))]) {
    const name = isOpen(entry) ? 'Today' : dayTitle(entry.last.startedAt, now);
    if (days.at(-1)?.title !== name) days.push({ title: name, entries: [] });
    days.at(-1)?.entries.push(entry);
  }
  return days;
}

/** "Today", "Yesterday", "Monday", "3 Feb" */
export function dayTitle(at: number, now: number): string {
  const zone = pageTimeZone.value;
  const date = localDate(at, zone);
  const today = localDate(now, zone);
  if (date >= today) return 'Today';
  if (date === addDays(today, -1)) return 'Yesterday';
  if (date < addDays(today, -6)) return dayMonth(at, zone, now);
  return weekdayName(at, zone);
}
