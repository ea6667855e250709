import './pull-to-refresh.css';
import { useEffect, useState } from 'preact/hooks';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { editableFields, listen, together } from '../../controls/listen.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { loadAll } from '../../data/load/load-all.ts';
import { chatAreaOpen, showChatArea } from '../../foundation/chat-area.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { hapticTick } from '../../foundation/platform.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import type { PhoneView } from '../views/view.ts';
import { fullPx, isFullPull, type Move, replyPull, slackPx, startsAtEdge, swipeKind } from './gestures.ts';

const longestMs = 4000;
const ownTouches = `${editableFields}, [role="application"], .browser-touch`;

interface ScreenGesturesProps {
  screen: { current: HTMLElement | null };
  view: PhoneView;
  pulls: boolean;
}

export function ScreenGestures({ screen, view, pulls }: ScreenGesturesProps) {
  const latestView = useLatest(view);
  useEffect(() => (screen.current ? swipeToReply(screen.current, () => latestView.current) : undefined), []);
  return pulls ? <PullToRefresh screen={screen} /> : null;
}

/** A pull at the top of a list reads everything again, or tries at once for a link that is down. */
function PullToRefresh({ screen }: { screen: { current: HTMLElement | null } }) {
  const [pull, setPull] = useState(0);
  const [refreshing, setRefreshing] = useState(false);

  useEffect(() => {
    if (refreshing) return refresh(() => setRefreshing(false));
    if (!screen.current) return undefined;
    return followTouch(screen.current, (under) => {
      if (under.some(keepsPulls)) return undefined;
      return {
        move: ({ dy }) => setPull(dy),
        end(move) {
          setPull(0);
          setRefreshing(move !== undefined && isFullPull(move));
        },
      };
    });
  }, [refreshing]);

  if (!refreshing && pull <= slackPx) return null;
  return (
    <div class="pull-to-refresh" style={{ opacity: refreshing ? 1 : Math.min(1, pull / fullPx) }}>
      <Spinner size={16} />
    </div>
  );
}

function refresh(done: () => void): () => void {
  if (rpc.isOpen) void loadAll().then(done);
  else rpc.wake();
  const timer = setTimeout(done, longestMs);
  return together(rpc.onOpen(done), () => clearTimeout(timer));
}

function keepsPulls(element: Element): boolean {
  return (
    element.matches('.no-pull') || element.scrollTop > 0 || /^(none|pan-x)$/.test(getComputedStyle(element).touchAction)
  );
}

/** In a chat: to the right on a message replies to it, to the left opens the chat's tabs, and back closes them. */
function swipeToReply(screen: HTMLElement, shown: () => PhoneView): () => void {
  return followTouch(screen, (under, x) => {
    if (!activeChatId.value || hasSelection() || startsAtEdge(x, innerWidth) || under.some(keepsSwipes))
      return undefined;
    const { reply, hasArea } = shown();
    const row = under[0]?.closest<HTMLElement>('article[data-message-id]');
    const messageId = row?.dataset.messageId ?? '';
    const message = row && !chatAreaOpen.value && reply?.can(messageId) ? row : undefined;
    let sideways: boolean | undefined;
    return {
      move(move) {
        if (Math.max(Math.abs(move.dx), Math.abs(move.dy)) >= slackPx) sideways ??= replyPull(move) > 0;
        if (message) setReplyPull(message, sideways && !hasSelection() ? replyPull(move) : 0);
      },
      end(move) {
        if (message) setReplyPull(message, 0);
        const kind = move && !hasSelection() ? swipeKind(move) : undefined;
        if (kind === 'messages' && message) {
          reply?.start(messageId);
          hapticTick();
        } else if (kind && hasArea) showChatArea(activeChatId.value, kind === 'area');
      },
    };
  });
}

function setReplyPull(message: HTMLElement, pull: number): void {
  const attributes = { 'data-reply-pull': pull >= fullPx ? 'armed' : 'on', 'data-icon': 'arrow-bend-up-left' };
  const variables = {
    '--reply-pull': `${Math.round(pull)}px`,
    '--reply-pull-p': Math.min(1, pull / fullPx).toFixed(2),
  };
  for (const [name, value] of Object.entries(attributes)) {
    if (pull > 0) message.setAttribute(name, value);
    else message.removeAttribute(name);
  }
  for (const [name, value] of Object.entries(variables)) message.style.setProperty(name, pull > 0 ? value : null);
}

function hasSelection(): boolean {
  return getSelection()?.isCollapsed === false;
}

function keepsSwipes(element: Element): boolean {
  if (element.matches('.no-swipe')) return true;
  return element.scrollWidth > element.clientWidth + 1 && /auto|scroll/.test(getComputedStyle(element).overflowX);
}

interface Gesture {
  move(move: Move): void;
  /** Without a move when the gesture was cancelled. */
  end(move?: Move): void;
}

/** Follows one finger, passively. `begin` is given the elements under it, the innermost first. */
function followTouch(screen: HTMLElement, begin: (under: Element[], x: number) => Gesture | undefined): () => void {
  let current: { gesture: Gesture; from: Touch } | undefined;
  const moveOf = (to: Touch | undefined) =>
    current && to && { dx: to.clientX - current.from.clientX, dy: to.clientY - current.from.clientY };

  function finish(at?: Touch): void {
    current?.gesture.end(moveOf(at));
    current = undefined;
  }

  function start(event: TouchEvent): void {
    finish();
    const [from, second] = event.touches;
    const under = event.composedPath().filter((target) => target instanceof Element);
    if (!from || second || under.some((element) => element.matches(ownTouches))) return;
    const gesture = begin(under, from.clientX);
    current = gesture && { gesture, from };
  }

  function follow({ touches }: TouchEvent): void {
    const move = moveOf(touches[0]);
    if (move) current?.gesture.move(move);
  }

  const passive = { passive: true };
  return together(
    listen(screen, 'touchstart', start, passive),
    listen(screen, 'touchmove', follow, passive),
    listen(screen, 'touchend', ({ changedTouches }) => finish(changedTouches[0]), passive),
    listen(screen, 'touchcancel', () => finish(), passive),
  );
}
