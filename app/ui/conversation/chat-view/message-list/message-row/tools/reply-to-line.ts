import { setReplyTo } from '../../../../../data/drafts/drafts.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { findLine } from '../../../../../data/lines/lines-store.ts';
import { canCall } from '../../../../../foundation/link/session.ts';
import type { PhoneView } from '../../../../../frame/views/view.ts';
import { focusComposer } from '../../../composer/focus-composer.ts';

export function canReply({ kind, state }: Line): boolean {
  return kind === 'text' && state !== 'streaming' && state !== 'sending' && canCall('messages.send');
}

export function replyToLine(line: Line): void {
  if (!canReply(line)) return;
  setReplyTo(line.conversationId, line.id);
  focusComposer(line.conversationId);
}

/** What a swipe to the right does in a chat. */
export function swipeReply(chatId: string): NonNullable<PhoneView['reply']> {
  const onLine = (act: (line: Line) => unknown) => (id: string) => {
    const line = findLine(chatId, id);
    return Boolean(line && act(line));
  };
  return { can: onLine(canReply), start: onLine(replyToLine) };
}
