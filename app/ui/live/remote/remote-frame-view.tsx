import type { RefObject } from 'preact';
import { useLayoutEffect, useMemo, useState } from 'preact/hooks';
import type { LiveInput } from '../../../../common/browser/live-input.ts';
import type { LiveFrame } from '../../../../common/records/live-view.ts';
import { classes } from '../../controls/classes.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { InputQueue } from './input-queue.ts';
import { KeysField } from './keys-field.tsx';
import { ShownPicture } from './shown-picture.ts';
import { useRemoteHands } from './use-remote-hands.ts';
import './remote-frame-view.css';

export interface RemoteFrameViewProps {
  frame: LiveFrame & { agentId?: string };
  /** The person may use the browser. */
  takeover: boolean;
  /** Names the view. */
  alt: string;
  send(tab: string, input: LiveInput): Promise<unknown>;
  /** Gets why the browser refused an input. */
  onError(error: unknown): void;
  /** They clicked into a picture that they may only watch. */
  onWatcherClick?(): void;
  /** How many inputs may be on their way at once. */
  inFlight?: number;
  /** What the toolbar asks for. */
  zoom?: number;
  /** The fingers left the picture at another scale than `zoom`. */
  onZoom?(scale: number): void;
  /** A finger taps where it clicks, or moves a cursor. */
  mode?: 'touch' | 'pad';
  /** Given the field that opens the keyboard of a touch screen. */
  keys?: RefObject<HTMLInputElement | null>;
  /** Takes the keyboard as soon as the person may use the browser. */
  autoFocus?: boolean;
  /** The side pane keeps its own shortcuts. */
  appKeys?: boolean;
  /** The colour around a browser in use. */
  ring?: string;
}

/** The picture of a browser that runs elsewhere, and the person's hands on it. */
export function RemoteFrameView(props: RemoteFrameViewProps) {
  const { frame, takeover, alt, inFlight, zoom = 1, mode, keys, appKeys, ring } = props;
  const latest = useLatest(props);
  const source = useMemo(() => frameAddress(frame.data), [frame.data]);
  const queue = useMemo(
    () =>
      new InputQueue({
        send: (tab, input) => latest.current.send(tab, input),
        onError: (error) => latest.current.onError(error),
        inFlight,
        agentId: frame.agentId,
      }),
    [frame.agentId, inFlight, takeover],
  );
  const latestQueue = useLatest(queue);
  const push = (input: LiveInput) => latestQueue.current.push(latest.current.frame.tab, input);
  const [picture] = useState(() => new ShownPicture(frame, push));
  picture.frame = frame;
  const hands = useRemoteHands(picture, props);
  useLayoutEffect(() => () => queue.clear(), [queue]);
  useLayoutEffect(() => picture.followSize(), [picture]);
  useLayoutEffect(() => picture.zoomTo(takeover ? zoom : 1), [zoom, takeover]);

  const { s, x, y } = picture.zoom;
  const cursor = takeover && mode === 'pad' ? picture.cursorPlace : undefined;
  return (
    <div
      class={classes('remote-frame', takeover && 'in-use', s > 1 && 'zoomed')}
      ref={picture.surface}
      data-takes-keys={takeover && !appKeys ? '' : undefined}
      style={{ '--ring': ring, '--proportion': frame.width / frame.height || undefined }}
      {...hands}
    >
      <img
        ref={picture.image}
        src={source}
        alt={alt}
        width={frame.width || undefined}
        height={frame.height || undefined}
        draggable={false}
        style={{ transform: s > 1 ? `translate(${x.toFixed(1)}px, ${y.toFixed(1)}px) scale(${s.toFixed(3)})` : '' }}
      />
      {cursor && (
        <svg class="pad-cursor" style={{ left: cursor.x, top: cursor.y }} viewBox="0 0 16 20" aria-hidden="true">
          <path d="M0 0v16l4.2-3.6L7 19l3-1.3-2.8-6.4H13z" />
        </svg>
      )}
      {takeover && keys && <KeysField name={alt} field={keys} push={push} />}
    </div>
  );
}

function frameAddress(data: string): string {
  return `data:image/jpeg;base64,${data}`;
}
