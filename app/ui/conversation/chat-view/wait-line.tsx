import { secondMs } from '../../../../common/time/durations.ts';
import { useNow } from '../../controls/use-now.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { lineWait } from './line-wait.ts';

/** Why the person's last line waits, or else the `resting` text. */
export function WaitLine({ chat, resting }: { chat: Chat; resting?: string }) {
  // Some of it says in how many minutes.
  useNow(15 * secondMs);
  const note = lineWait(chat) ?? resting;
  return note ? (
    <p class="ellipsis" title={note}>
      {note}
    </p>
  ) : null;
}
