import './message-list.css';
import { useSignal } from '@preact/signals';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Spinner } from '../../../controls/spinner.tsx';
import { isSending, newestSeq } from '../../../data/lines/line.ts';
import { linesOf } from '../../../data/lines/lines-store.ts';
import { ChatIntro } from './chat-intro.tsx';
import { LineWindow } from './line-window.ts';
import { NewBelowPill } from './new-below-pill.tsx';
import { ScrollKeeper } from './scroll-keeper.ts';
import { Timeline } from './timeline.tsx';
import { isUnreadLine, unreadDivider } from './unread.ts';
import { useOlderLines } from './use-older-lines.ts';

/** Lines that take no room, such as folded status lines, never let the view scroll: it fills itself, this often. */
const maxFills = 15;

interface MessageListProps {
  conversationId: string;
  /** The newest page is being read. */
  loading: boolean;
  /** How far the person had read when they opened the chat. */
  start?: number;
}

export function MessageList({ conversationId, loading, start }: MessageListProps) {
  const [{ keeper, shown }] = useState(() => ({ keeper: new ScrollKeeper(), shown: new LineWindow() }));
  const scroller = useRef<HTMLDivElement>(null);
  const progress = useRef({ seenSeq: 0, sendingId: '', fills: 0 }).current;
  const newBelow = useSignal(0);
  const { fetching, bringOlder } = useOlderLines(conversationId, shown);

  const lines = linesOf(conversationId);
  const sendingId = lines.findLast(isSending)?.id ?? progress.sendingId;
  if (sendingId !== progress.sendingId) keeper.stuck = true;
  progress.sendingId = sendingId;
  const rendered = shown.of(lines, keeper.stuck);
  keeper.notePosition();

  function countNewBelow(): void {
    if (keeper.stuck) progress.seenSeq = newestSeq(lines);
    const unseen = rendered.filter((line) => isUnreadLine(line, progress.seenSeq));
    const below = unseen.length > 0 ? keeper.idsBelow() : undefined;
    newBelow.value = unseen.filter(({ id }) => below?.has(id)).length;
  }

  function onScroll(): void {
    keeper.scrolled();
    if (keeper.nearTop && !loading) void bringOlder();
    countNewBelow();
  }

  function goToNewest(): void {
    keeper.toBottom();
    countNewBelow();
  }

  useLayoutEffect(() => (scroller.current ? keeper.attach(scroller.current) : undefined), [keeper]);
  useLayoutEffect(() => {
    keeper.restorePosition();
    countNewBelow();
  });
  useEffect(() => {
    if (!keeper.nearTop) progress.fills = 0;
    else if (!loading && !fetching && progress.fills++ < maxFills) void bringOlder();
  }, [rendered[0]?.id, loading]);

  return (
    <div class="message-list">
      <div class="message-scroller" ref={scroller} onScroll={onScroll}>
        <div
          class="message-column"
          role="log"
          aria-live="polite"
          aria-relevant="additions"
          aria-busy={loading || fetching}
        >
          <Timeline lines={rendered} unread={unreadDivider(lines, start)} />
        </div>
      </div>
      {lines.length === 0 && !loading && <ChatIntro conversationId={conversationId} />}
      {(fetching || (loading && lines.length === 0)) && <Spinner size={16} />}
      <NewBelowPill count={newBelow} onClick={goToNewest} />
    </div>
  );
}
