import { signal } from '@preact/signals';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { AppMark } from '../controls/app-mark.tsx';
import { classes } from '../controls/classes.ts';
import { listen } from '../controls/listen.ts';
import { nativePost, onNative } from '../foundation/link/native/native-port.ts';
import { firstCells } from '../frame/header/cells.ts';
import { BubbleDrag, type BubbleMessage, type Point } from './bubble-drag.ts';
import './bubble.css';

const homeEveryMs = 1000;
const isOut = signal(false);

/** While the Android app offers its bubble, each header that begins with nothing else is a home for it. */
export function startPhoneBubble(): void {
  onNative('bubble.state', ({ available, out }) => {
    isOut.value = out === true;
    const offered = available === true;
    if (offered === (firstCells.peek().phone !== undefined)) return;
    firstCells.value = { phone: offered ? { id: 'bubble', slot: <PhoneBubbleHandle /> } : undefined };
  });
}

function PhoneBubbleHandle() {
  const handle = useRef<HTMLButtonElement>(null);
  const drag = useRef<BubbleDrag>(undefined);
  const pulled = useRef(false);
  const out = isOut.value;

  function centre(): Point | undefined {
    const box = handle.current?.getBoundingClientRect();
    if (!box?.width) return undefined;
    return { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2) };
  }

  useLayoutEffect(() => {
    let last = '';
    function tellHome(): void {
      const message = { t: 'bubble.home', ...centre() };
      if (last === JSON.stringify(message)) return;
      last = JSON.stringify(message);
      nativePost(message);
    }
    tellHome();
    const timer = setInterval(tellHome, homeEveryMs);
    const stop = listen(window, 'resize', tellHome);
    return () => {
      clearInterval(timer);
      stop();
      nativePost({ t: 'bubble.home' });
    };
  }, []);

  const tell = (message: BubbleMessage | undefined) => message && nativePost({ ...message });
  const pointOf = ({ clientX: x, clientY: y }: PointerEvent): Point => ({ x, y });

  function onPointerDown(event: PointerEvent & { currentTarget: HTMLElement }): void {
    if (out) return;
    pulled.current = false;
    drag.current = new BubbleDrag(pointOf(event), centre);
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function end(message: BubbleMessage | undefined): void {
    tell(message);
    pulled.current = drag.current?.pulled === true;
    drag.current = undefined;
  }

  function onClick(): void {
    if (!out && !pulled.current) nativePost({ t: 'bubble.pull' });
    pulled.current = false;
  }

  return (
    <button
      ref={handle}
      type="button"
      class={classes('bubble-handle phone', out && 'out')}
      aria-disabled={out}
      aria-label={out ? 'Your bubble is out' : 'Pull your bubble out'}
      title={out ? 'Your bubble is out' : 'Pull out your bubble'}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => tell(drag.current?.move(pointOf(event)))}
      onPointerUp={(event) => end(drag.current?.up(pointOf(event)))}
      onPointerCancel={() => end(drag.current?.cancel())}
      onClick={onClick}
    >
      <AppMark size={20} />
    </button>
  );
}
