import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import type { Point } from '../../../../../common/pointer/timed-point.ts';
import type { LiveFrame } from '../../../../../common/records/live-view.ts';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { listen, together } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { framePoint } from '../../../live/remote/remote-input.ts';
import { PointerThrottle } from './pointer-throttle.ts';
import {
  isMoving,
  type OwnPointer,
  pageTime,
  type ShownPointer,
  shownMs,
  takePoints,
  visiblePointers,
} from './shown-pointers.ts';

/** Some seconds of them. */
const keptSent = 40;

/** Who else points on the surface. The view renders again while they move, and when one is to go. */
export function usePointers(surface: string, own: OwnPointer): ShownPointer[] {
  const [pointers, setPointers] = useState<readonly ShownPointer[]>([]);
  const [, setDrawnAt] = useState(0);
  const allowed = canCall('pointers.list');

  useLayoutEffect(() => {
    setPointers([]);
    if (!allowed) return;
    const take = (changed: { surface: string; points: ShownPointer['point'][] }) => {
      if (changed.surface === surface) setPointers((shown) => takePoints(shown, changed.points, pageTime()));
    };
    let wanted = true;
    rpc.call('pointers.list', { surface }).then(
      (listed) => wanted && take(listed),
      () => {},
    );
    const stop = rpc.on('pointers.changed', (changed) => {
      wanted = false;
      take(changed);
    });
    return () => {
      wanted = false;
      stop();
    };
  }, [surface, allowed]);

  const now = pageTime();
  const visible = visiblePointers(pointers, surface, now.wall, own);
  const moving = visible.some((pointer) => isMoving(pointer, now.page));
  useEffect(() => {
    if (visible.length === 0) return;
    const redraw = () => setDrawnAt(performance.now());
    if (moving) {
      const frame = requestAnimationFrame(redraw);
      return () => cancelAnimationFrame(frame);
    }
    const oldest = Math.min(...visible.map(({ point }) => point.at));
    const timer = setTimeout(redraw, oldest + shownMs - Date.now() + 20);
    return () => clearTimeout(timer);
  });
  return visible;
}

/** Tells the others where this page's person points on the picture in `holder`. */
export function useOwnPointer(surface: string, frame: LiveFrame, holder: RefObject<HTMLElement | null>): OwnPointer {
  const latestFrame = useLatest(frame);
  const sent = useRef<readonly Point[]>([]);
  const allowed = mayPoint() && canCall('pointers.point');

  useLayoutEffect(() => {
    sent.current = [];
    const element = holder.current;
    if (!allowed || !element) return;
    const send = ({ x, y }: Point, action?: 'click') => {
      sent.current = [...sent.current, { x, y }].slice(-keptSent);
      rpc.call('pointers.point', { surface, x, y, ...(action && { action }) }).catch(() => {});
    };
    const throttle = new PointerThrottle(send);
    const pointAt = ({ clientX, clientY }: MouseEvent) => {
      const picture = element.querySelector('img')?.getBoundingClientRect();
      return picture && framePoint({ x: clientX, y: clientY }, picture, latestFrame.current);
    };
    return together(
      listen(element, 'mousemove', (event) => {
        const point = pointAt(event);
        if (point) throttle.move(point);
      }),
      listen(element, 'mousedown', (event) => {
        const point = pointAt(event);
        if (point) send(point, 'click');
      }),
      () => throttle.stop(),
    );
  }, [surface, allowed]);

  return isPcWindow ? { id: humanId } : { sent: sent.current };
}

/** Colleagues see who points in an agent's own browser, and point only in those of their chats. */
function mayPoint(): boolean {
  return session.value?.kind !== 'person';
}
