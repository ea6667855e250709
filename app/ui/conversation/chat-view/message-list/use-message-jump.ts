import { useEffect, useRef } from 'preact/hooks';
import { editableFields } from '../../../controls/listen.ts';
import { toastError } from '../../../controls/notices/toasts.ts';
import { historyComplete, linesLoaded, linesOf, loadOlderLines } from '../../../data/lines/lines-store.ts';
import { messageJump } from '../../../foundation/page-signals.ts';
import type { LineWindow } from './line-window.ts';
import type { ScrollKeeper } from './scroll-keeper.ts';

const maxPages = 15;
const flashMs = 1600;

interface List {
  shown: LineWindow;
  keeper: ScrollKeeper;
  /** A page is being read. */
  busy: boolean;
  rerender(): void;
}

/** Takes the page's request for a line of this chat one step further with each render: load, render, scroll. */
export function useMessageJump(chatId: string, { shown, keeper, busy, rerender }: List): void {
  const request = messageJump.value?.conversationId === chatId ? messageJump.value : null;
  const search = useRef({ request, pages: 0, reading: false }).current;
  const lines = linesOf(chatId);
  const ready = !busy && linesLoaded(chatId);
  const end = () => messageJump.peek() === request && (messageJump.value = null);

  async function readOlder(): Promise<void> {
    search.reading = true;
    await loadOlderLines(chatId).catch((error) => {
      toastError(error, 'Messages could not be loaded');
      end();
    });
    search.reading = false;
    rerender();
  }

  useEffect(() => {
    if (!request || search.reading || busy) return;
    if (search.request !== request) Object.assign(search, { request, pages: 0 });
    const index = lines.findIndex(({ id }) => id === request.messageId);
    if (index < 0) {
      if (!ready) return;
      if (historyComplete(chatId) || search.pages++ >= maxPages) end();
      else void readOlder();
    } else if (shown.reach(lines, index)) {
      keeper.stuck = false;
      rerender();
    } else {
      // A status line may be folded into the group that its run ends in.
      const row = keeper.center(lines.slice(index).map(({ id }) => id));
      if (row) flash(row);
      end();
    }
  });
}

function flash(row: HTMLElement): void {
  row.dataset.flash = '';
  setTimeout(() => delete row.dataset.flash, flashMs);
  if (!document.activeElement?.matches(editableFields)) row.focus({ preventScroll: true });
}
