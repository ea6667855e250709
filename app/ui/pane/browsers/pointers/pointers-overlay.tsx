import type { RefObject } from 'preact';
import { useLayoutEffect, useState } from 'preact/hooks';
import { agentPointerColour } from '../../../../../common/pointer/pointer-colour.ts';
import { surfaceName } from '../../../../../common/pointer/surface.ts';
import type { LiveFrame } from '../../../../../common/records/live-view.ts';
import { avatarColor } from '../../../controls/avatars/avatar.tsx';
import { type Box, fitRect } from '../../../live/remote/remote-input.ts';
import './pointers.css';
import { isMoving, pointerAt, type ShownPointer } from './shown-pointers.ts';
import { useOwnPointer, usePointers } from './use-pointers.ts';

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
