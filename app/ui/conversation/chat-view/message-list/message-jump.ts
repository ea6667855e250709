import { useEffect, useRef } from 'preact/hooks';
import { editableFields } from '../../../controls/listen.ts';
import { showToast, toastError } from '../../../controls/notices/toasts.ts';
import { linesLoaded, showLinesAround, shownLines } from '../../../data/lines/lines-store.ts';
import { messageJump } from '../../../foundation/page-signals.ts';
import type { LineWindow } from './line-window.ts';
import type { ScrollKeeper } from './scroll-keeper.ts';

const flashMs = 1600;

interface MessageJumpProps {
  chatId: string;
  shown: LineWindow;
  keeper: ScrollKeeper;
  /** A page is being read. */
  busy: boolean;
  rerender(): void;
}

/** Takes the page's request for a line of this chat one step further with each render: load, render, scroll. It shows nothing. */
export function MessageJump({ chatId, shown, keeper, busy, rerender }: MessageJumpProps): null {
  const request = messageJump.value?.conversationId === chatId ? messageJump.value : null;
  const search = useRef({ request, read: false, reading: false }).current;
  const lines = shownLines(chatId);
  const ready = !busy && linesLoaded(chatId);
  const end = () => messageJump.peek() === request && (messageJump.value = null);

  async function readAround(lineId: string): Promise<void> {
    search.read = search.reading = true;
    await showLinesAround(chatId, { before: lineId }).catch((error) => {
      toastError(error, 'The message could not be loaded');
      end();
    });
    search.reading = false;
    rerender();
  }

  useEffect(() => {
    if (!request || search.reading || busy) return;
    if (search.request !== request) Object.assign(search, { request, read: false });
    const index = lines.findIndex(({ id }) => id === request.messageId);
    if (index < 0) {
      if (!ready) return;
      keeper.stuck = false;
      if (search.read) {
        showToast({ title: 'This message is no longer there' });
        end();
      } else void readAround(request.messageId);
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
  return null;
}

function flash(row: HTMLElement): void {
  row.dataset.flash = '';
  setTimeout(() => delete row.dataset.flash, flashMs);
  if (!document.activeElement?.matches(editableFields)) row.focus({ preventScroll: true });
}
