import { effect } from '@preact/signals';
import { askInChat } from '../../../../common/blocks/message/message-blocks.ts';
import { chatGroup, olderAfterDays } from '../../../../common/chats/chat-list-rules.ts';
import { humanId } from '../../../../common/ids.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import type { Line } from '../../data/lines/line.ts';
import { lastShownLine } from '../../data/lines/lines-store.ts';
import { takesPart } from '../../data/taking-part.ts';
import { canCall } from '../../foundation/link/session.ts';
import { askingChats } from '../../foundation/page-signals.ts';

const followers = new Map<string, () => void>();
const asked = new WeakMap<Line, boolean>();

/** Keeps `askingChats`. Each chat follows its own lines, so a line costs the same however many chats there are. */
export function followQuestions(): void {
  chatsById.watch((id) => {
    if (chatsById.peek(id)) {
      if (!followers.has(id))
        followers.set(
          id,
          effect(() => note(id, asksPerson(id))),
        );
      return;
    }
    followers.get(id)?.();
    followers.delete(id);
    note(id, false);
  });
}

function note(id: string, asks: boolean): void {
  const others = askingChats.peek().filter((other) => other !== id);
  if (asks || others.length < askingChats.peek().length) askingChats.value = asks ? [...others, id] : others;
}

/** Whatever the person says or presses there is the last word from then on. After a week, nobody waits any more. */
function asksPerson(id: string): boolean {
  const chat = chatsById.get(id);
  const line = chat && chatGroup(chat) === 'main' && takesPart(chat) ? lastShownLine(id) : undefined;
  if (line?.authorKind !== 'agent' || line.state !== 'final' || line.meta.offer) return false;
  if (line.meta.asks && line.meta.asks !== humanId) return false;
  if (!canCall('messages.send') || Date.now() - line.createdAt > olderAfterDays * dayMs) return false;
  if (!asked.has(line)) asked.set(line, askInChat(line.body) !== undefined);
  return asked.get(line) === true;
}
