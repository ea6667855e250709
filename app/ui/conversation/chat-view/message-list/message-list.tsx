import './message-list.css';
import { useSignal } from '@preact/signals';
import { Fragment } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { LineReceipt } from '../../../../../common/chats/method-answers.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { classes } from '../../../controls/classes.ts';
import { Lazy, lazyView } from '../../../controls/lazy.tsx';
import { together } from '../../../controls/listen.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { dayHeading } from '../../../controls/time-texts.ts';
import { activeMembers } from '../../../data/chats/chat-members.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { isOwnLine, isSending, isSettled, type Line, newestSeq } from '../../../data/lines/line.ts';
import {
  awaitsFirstPage,
  isFarBack,
  linesLoaded,
  linesOf,
  loadNewerLines,
  loadOlderLines,
  showNewestLines,
  shownLines,
  startShown,
} from '../../../data/lines/lines-store.ts';
import { requestsIn } from '../../../data/tasks/waiting-requests.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { messageJump } from '../../../foundation/page-signals.ts';
import { LineWindow } from './line-window.ts';
import { awaitsBlocks } from './message-row/body/message-parts.ts';
import { MessageRow } from './message-row/message-row.tsx';
import { hintsByAnswer } from './message-row/model-tags.ts';
import { ScrollKeeper } from './scroll-keeper.ts';
import { StatusGroup } from './status/status-group.tsx';
import { begunOf, SteadyDrafts } from './steady-drafts.ts';
import { isPlainStatus, timelineItems } from './timeline-items.ts';
import { isUnreadLine, unreadDivider } from './unread-divider.ts';
import { useNews } from './use-news.ts';

/** Lines that take no room, such as folded status lines, never let the view scroll: it fills itself, this often. */
const maxFills = 15;

const LazyIntro = lazyView(async () => (await import('./chat-intro.tsx')).ChatIntro);
const LazyPill = lazyView(async () => (await import('./new-below-pill.tsx')).NewBelowPill);
const LazyJump = lazyView(async () => (await import('./message-jump.ts')).MessageJump);
const keyCode = new Lazy(() => import('./row-focus.ts'));
const requestCode = new Lazy(() => import('../../../tasks/requests/chat-requests.tsx'));
const LazyTaskStart = lazyView(async () => (await import('./task-start/task-start-message.tsx')).TaskStartMessage);
const receiptRefreshMs = 300;
const askedLines = 60;

interface MessageListProps {
  conversationId: string;
  /** The newest page is being read. */
  loading: boolean;
  /** How far the person had read when they opened the chat. */
  start?: number;
}

export function MessageList({ conversationId, loading, start }: MessageListProps) {
  const [, setRender] = useState({});
  const rerender = () => setRender({});
  const [{ keeper, shown, drafts }] = useState(() => ({
    keeper: new ScrollKeeper(),
    shown: new LineWindow(),
    drafts: new SteadyDrafts(rerender),
  }));
  const exit = useRef<HTMLSpanElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const progress = useRef({ seenSeq: 0, sendingId: '', fills: 0, drawn: false }).current;
  const newBelow = useSignal<string | undefined>(undefined);
  const moveRowFocus = keyCode.get()?.moveRowFocus;
  const { fetching, bringOlder } = useOlderLines(conversationId, shown);

  const newest = linesOf(conversationId);
  const known = shownLines(conversationId);
  // The newest line alone would drop as soon as the others come, and so would all lines below a question when its card does.
  const asked = requestsIn(conversationId).length > 0;
  const Requests = asked && requestCode.get()?.ChatRequests;
  const awaitsCards = () => awaitsBlocks(known) || (asked && !Requests && rpc.isOpen && !requestCode.failed);
  const awaitsPage = loading && awaitsFirstPage(conversationId);
  const farBack = isFarBack(conversationId);
  const sendingId = newest.findLast(isSending)?.id ?? progress.sendingId;
  progress.sendingId = sendingId;
  const news = useNews(conversationId, keeper, { start, loading, sendingId, rerender });
  if (news.isNewlyOpened && keeper.stuck) progress.seenSeq = start ?? 0;
  const isPartial = awaitsPage || news.isSought || (!progress.drawn && awaitsCards());
  progress.drawn ||= !isPartial && known.length > 0;
  const lines = isPartial ? known.filter(isSending) : known;
  const unread = news.isEarlier ? undefined : unreadDivider(lines, start, news.lastSeq);
  if (unread && keeper.atNews)
    shown.reach(
      lines,
      lines.findIndex(({ id }) => id === unread.firstId),
    );
  const rendered = shown.of(lines, keeper.stuck);
  keeper.endsEarly = shown.hidesNewest || farBack;
  const receipts = useReceipts(conversationId, rendered);
  const inRoom = chatsById.get(conversationId)?.task === true;
  const atStart = !loading && rendered[0] === lines[0] && (startShown(conversationId) || !lines.some(isSettled));
  const jump = { shown, keeper, busy: loading || fetching || isPartial, rerender };

  function countNewBelow(): void {
    if (keeper.stuck && !keeper.atNews) progress.seenSeq = newestSeq(lines);
    const unseen = rendered.filter((line) => isUnreadLine(line, progress.seenSeq));
    const below = unseen.length > 0 ? keeper.idsBelow() : undefined;
    const lastId = rendered.at(-1)?.id;
    const beyond = farBack
      ? newest
      : shown.hidesNewest
        ? lines.slice(lines.findLastIndex(({ id }) => id === lastId) + 1)
        : [];
    const count =
      unseen.filter(({ id }) => below?.has(id)).length +
      beyond.filter((line) => isUnreadLine(line, progress.seenSeq)).length;
    // Between what is read and the newest page may be many more.
    const hasMore = farBack && newest[0] && isUnreadLine(newest[0], progress.seenSeq);
    newBelow.value = keeper.stuck && !farBack ? undefined : `${count || ''}${hasMore ? '+' : ''}`;
  }

  function moveOn(): void {
    shown.moveOn();
    rerender();
  }

  function onScroll(): void {
    const wasStuck = keeper.stuck;
    keeper.scrolled();
    // Back at the bottom, a long window shrinks.
    if (keeper.stuck && !wasStuck) rerender();
    if (keeper.nearTop && !loading) void bringOlder();
    else if (shown.hidesNewest && keeper.nearEnd) moveOn();
    else if (farBack && keeper.nearEnd) void loadNewerLines(conversationId).catch(() => {});
    countNewBelow();
  }

  function goToNewest(): void {
    showNewestLines(conversationId);
    keeper.atNews = false;
    keeper.toBottom();
    rerender();
  }

  useLayoutEffect(() => (scroller.current ? keeper.attach(scroller.current) : undefined), [keeper]);
  useLayoutEffect(() => {
    keeper.restorePosition();
    countNewBelow();
  });
  // Lines that came in beyond the last row leave nothing to scroll to.
  useEffect(() => {
    if (shown.hidesNewest && keeper.nearEnd) moveOn();
  }, [lines.length]);
  // What the person sends stands at the end.
  useEffect(() => showNewestLines(conversationId), [sendingId]);
  useEffect(() => {
    if (!keeper.nearTop) progress.fills = 0;
    else if (!loading && !fetching && progress.fills++ < maxFills) void bringOlder();
  }, [rendered[0]?.id, loading]);

  return (
    <div class="message-list">
      <section
        class="message-scroller"
        aria-label="Messages"
        ref={scroller}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it, and goes from here to its rows.
        tabIndex={0}
        onScroll={onScroll}
        onKeyDown={(event) => moveRowFocus?.(event, event.currentTarget, exit.current)}
      >
        <div
          class={classes('message-column', !atStart && 'begins-late', keeper.endsEarly && 'ends-early')}
          role="log"
          aria-live="off"
          aria-busy={loading || fetching}
        >
          {inRoom && atStart && <LazyTaskStart roomId={conversationId} lines={lines} />}
          <Timeline lines={rendered} receipts={receipts} drafts={drafts} unread={unread} />
          {Requests && !keeper.endsEarly && <Requests chatId={conversationId} />}
        </div>
      </section>
      <span ref={exit} tabIndex={-1} />
      {lines.length === 0 && !loading && !inRoom && <LazyIntro conversationId={conversationId} />}
      {(fetching || (loading && lines.length === 0)) && <Spinner size={16} />}
      {messageJump.value?.conversationId === conversationId && <LazyJump chatId={conversationId} {...jump} />}
      <LazyPill count={newBelow} onClick={goToNewest} />
    </div>
  );
}

/** Brings older lines into the window: those already loaded first, then the next page of history. */
function useOlderLines(chatId: string, shown: LineWindow): { fetching: boolean; bringOlder(): Promise<void> } {
  const [, rerender] = useState({});
  const fetching = useRef(false);

  async function bringOlder(): Promise<void> {
    if (fetching.current) return;
    if (shown.hidesSomeOf(shownLines(chatId))) {
      shown.grow();
      return rerender({});
    }
    if (startShown(chatId) || !linesLoaded(chatId)) return;
    fetching.current = true;
    rerender({});
    // After a failure the view stays as it is, and the next approach to the top tries again.
    shown.grow(await loadOlderLines(chatId).catch(() => 0));
    fetching.current = false;
    rerender({});
  }

  return { fetching: fetching.current, bringOlder };
}

/** By line id: which other devices hold the newest of the person's lines. */
function useReceipts(conversationId: string, lines: readonly Line[]): Record<string, LineReceipt> {
  const [receipts, setReceipts] = useState<Record<string, LineReceipt>>({});
  const ids = lines
    .filter((line) => isOwnLine(line) && line.state === 'final')
    .slice(-askedLines)
    .map(({ id }) => id);
  const mayAsk = ids.length > 0 && rpc.isOpen && canCall('sync.receipts');
  useEffect(() => {
    if (!mayAsk) return undefined;
    let current = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = () =>
      rpc.call('sync.receipts', { conversationId, ids }).then(
        (answer) => current && setReceipts(answer),
        () => {},
      );
    const askSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(ask, receiptRefreshMs);
    };
    askSoon();
    return together(rpc.on('sync.seen', askSoon), () => {
      current = false;
      clearTimeout(timer);
    });
  }, [conversationId, mayAsk, ids.join()]);
  return receipts;
}

interface TimelineProps {
  lines: readonly Line[];
  receipts: Record<string, LineReceipt>;
  unread?: { firstId: string; count: number };
  drafts: SteadyDrafts;
}

function Timeline({ lines, receipts, unread, drafts }: TimelineProps) {
  const chat = chatsById.get(lines[0]?.conversationId ?? '');
  const hints = hintsByAnswer(lines, chat ? activeMembers(chat) : []);
  return (
    <>
      {timelineItems(drafts.arrange(lines)).map(({ first, lines, opensDay }) => (
        <Fragment key={drafts.keyOf(first)}>
          {opensDay && <DayHeading at={begunOf(first)} />}
          {unread && lines.some(({ id }) => id === unread.firstId) && <UnreadDivider count={unread.count} />}
          {isPlainStatus(first) ? (
            <StatusGroup lines={lines} />
          ) : (
            <MessageRow message={first} suggested={hints.get(first.id)} held={receipts[first.id]} />
          )}
        </Fragment>
      ))}
    </>
  );
}

function DayHeading({ at }: { at: number }) {
  return <p class="day-heading">{dayHeading(at)}</p>;
}

function UnreadDivider({ count }: { count: number }) {
  return (
    <div class="unread-divider">
      <hr aria-label={countOf(count, 'new message')} />
      <span aria-hidden="true">New messages</span>
    </div>
  );
}
