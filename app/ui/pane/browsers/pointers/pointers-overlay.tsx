import './pointers.css';
import type { RefObject } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import { agentPointerColour } from '../../../../../common/pointer/pointer-colour.ts';
import { surfaceName } from '../../../../../common/pointer/surface.ts';
import type { Point } from '../../../../../common/pointer/timed-point.ts';
import type { LiveFrame } from '../../../../../common/records/live-view.ts';
import { avatarColor } from '../../../controls/avatars/avatar.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { listen, together } from '../../../controls/listen.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { type Box, fitRect, framePoint } from '../../../live/remote/remote-input.ts';
import { PointerThrottle } from './pointer-throttle.ts';
import {
  isMoving,
  type OwnPointer,
  pageTime,
  pointerAt,
  type ShownPointer,
  shownMs,
  takePoints,
  visiblePointers,
} from './shown-pointers.ts';

/** Some seconds of them. */
const keptSent = 40;

interface PointersOverlayProps {
  agentId: string;
  frame: LiveFrame;
  /** Holds the picture, and this overlay. */
  holder: RefObject<HTMLElement | null>;
}

/** Who points where on the live picture of an agent's browser. */
export function PointersOverlay({ agentId, frame, holder }: PointersOverlayProps) {
  const surface = surfaceName('agent', agentId, frame.tab);
  const pointers = usePointers(surface, useOwnPointer(surface, frame, holder));
  const picture = usePicturePlace(frame, holder);
  const now = performance.now();
  if (!picture || pointers.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields.
    <div class="pointers" role="group" aria-label="Pointers on this page">
      {pointers.map((pointer) => {
        const { x, y, r } = pointerAt(pointer, now);
        const left = picture.left + (x / frame.width) * picture.width;
        const top = picture.top + (y / frame.height) * picture.height;
        return (
          <span key={pointer.point.actor.id} class="place" style={{ left: `${left}px`, top: `${top}px` }}>
            <PointerMarker pointer={pointer} tilt={r} moving={isMoving(pointer, now)} />
          </span>
        );
      })}
    </div>
  );
}

function PointerMarker({ pointer, tilt, moving }: { pointer: ShownPointer; tilt: number; moving: boolean }) {
  const { actor, action } = pointer.point;
  const isPerson = actor.kind === 'person';
  const tone = avatarColor(actor.id) + 1;
  const colours = isPerson
    ? { '--fill': `var(--a${tone}-text)`, '--line': `var(--a${tone})` }
    : { '--fill': agentPointerColour(actor.id), '--line': '#ffffff' };
  return (
    <span
      class="marker"
      role="img"
      aria-label={`${actor.name} (${isPerson ? 'person' : 'agent'}) points here`}
      data-agent={!isPerson || undefined}
      data-moving={moving || undefined}
      data-click={(!moving && action === 'click') || undefined}
      style={colours}
    >
      {isPerson ? (
        <svg viewBox="0 0 16 20" width="16" height="20" aria-hidden="true">
          <path d="M1 1v15l4.2-3.8 2.8 6.3 2.7-1.2-2.8-6.1H14z" />
        </svg>
      ) : (
        <svg viewBox="0 0 22 22" width="22" height="22" aria-hidden="true" style={{ rotate: `${tilt}deg` }}>
          <path d="M3 3l5.2 15.2 2.9-6.6 6.9-2.9z" />
        </svg>
      )}
      <span class="name">{actor.name}</span>
    </span>
  );
}

/** Where the picture is drawn in its holder; nothing while either has no size. */
function usePicturePlace(frame: LiveFrame, holder: RefObject<HTMLElement | null>): Box | undefined {
  const { width, height } = frame;
  const [place, setPlace] = useState<Box>();

  useLayoutEffect(() => {
    const element = holder.current;
    const picture = element?.querySelector('img');
    if (!element || !picture) return setPlace(undefined);
    const measure = () => {
      const [outer, box] = [element.getBoundingClientRect(), picture.getBoundingClientRect()];
      const fit = fitRect(box, { width, height });
      const isShown = width > 0 && height > 0 && box.width > 0 && box.height > 0;
      setPlace(isShown ? { ...fit, left: fit.left - outer.left, top: fit.top - outer.top } : undefined);
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    sizes.observe(picture);
    // Zooming moves the picture without changing its size.
    const moves = new MutationObserver(measure);
    moves.observe(picture, { attributeFilter: ['style'] });
    return () => {
      sizes.disconnect();
      moves.disconnect();
    };
  }, [width, height]);

  return place;
}

/** Who else points on the surface. The view renders again while they move, and when one is to go. */
function usePointers(surface: string, own: OwnPointer): ShownPointer[] {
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
function useOwnPointer(surface: string, frame: LiveFrame, holder: RefObject<HTMLElement | null>): OwnPointer {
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
