import { editableFields, listen, together } from '../../controls/listen.ts';
import type { Move } from './gestures.ts';

interface Gesture {
  move(move: Move): void;
  /** Without a move when the gesture was cancelled. */
  end(move?: Move): void;
}

const ownTouches = `${editableFields}, [role="application"], .browser-touch`;

/** Follows one finger, passively. `begin` is given the elements under it, the innermost first. */
export function followTouch(
  screen: HTMLElement,
  begin: (under: Element[], x: number) => Gesture | undefined,
): () => void {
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
