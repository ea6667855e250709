import './share-strip.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { cutOut, cutOutRegion, type Region, sharedView, stopShare } from '../../voice/snapshots/shared-view.ts';
import { shareLabel } from '../labels/call-phase.ts';
import { lastLook } from './watch-call-shares.ts';

/** What this window shows in the chat's call. */
export function ShareStrip({ chatId }: { chatId: string }) {
  const view = sharedView.value;
  if (view?.conversationId !== chatId) return null;
  const { what, looked } = shareLabel(view.kind, lastLook.value);
  return (
    <section class="share-strip">
      <div role="status">
        <b>
          <Icon name={view.kind === 'screen' ? 'monitor' : 'camera'} size={16} />
          {what}
        </b>
        {looked && <small>{looked}</small>}
        <Button onClick={() => stopShare(chatId)}>Stop</Button>
      </div>
      <SharePreview view={view} />
    </section>
  );
}

interface Point {
  x: number;
  y: number;
}

type Pointer = PointerEvent & { currentTarget: HTMLElement };

/** The picture that agents see. A part of it can be marked, and then they see just that. */
function SharePreview({ view: { kind, stream } }: { view: NonNullable<typeof sharedView.value> }) {
  const video = useRef<HTMLVideoElement>(null);
  const [ratio, setRatio] = useState(16 / 9);
  const [drag, setDrag] = useState<{ from: Point; to: Point }>();
  useLayoutEffect(() => {
    if (video.current) video.current.srcObject = stream;
  }, [stream]);

  function end(event: Pointer): void {
    if (drag) cutOut.value = cutOutRegion(drag.from, pointOf(event)) ?? cutOut.peek();
    setDrag(undefined);
  }

  const shown = drag ? cutOutRegion(drag.from, drag.to) : cutOut.value;
  return (
    <div
      class="share-preview"
      style={{ '--ratio': ratio }}
      title="Drag to mark a part – the AI sees just that part"
      onPointerDown={(event: Pointer) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        setDrag({ from: pointOf(event), to: pointOf(event) });
      }}
      onPointerMove={(event: Pointer) => drag && setDrag({ from: drag.from, to: pointOf(event) })}
      onPointerUp={end}
      onPointerCancel={() => setDrag(undefined)}
    >
      <video
        ref={video}
        autoplay
        muted
        playsInline
        aria-label={`Your ${kind} on the call`}
        onResize={({ currentTarget: { videoWidth, videoHeight } }) =>
          videoHeight > 0 && setRatio(videoWidth / videoHeight)
        }
      />
      {shown && (
        <div class="cut-out" style={regionStyle(shown)}>
          {!drag && (
            <button
              type="button"
              class="touch-target"
              aria-label="Drop the cut-out"
              onPointerDown={(event) => event.stopPropagation()}
              onClick={() => (cutOut.value = undefined)}
            >
              <Icon name="x" size={8} />
            </button>
          )}
        </div>
      )}
    </div>
  );
}

function pointOf({ currentTarget, clientX, clientY }: Pointer): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { x: (clientX - left) / width, y: (clientY - top) / height };
}

function regionStyle({ x, y, w, h }: Region) {
  const percent = (part: number) => `${100 * part}%`;
  return { left: percent(x), top: percent(y), width: percent(w), height: percent(h) };
}
