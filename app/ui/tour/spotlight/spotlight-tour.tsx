import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { showModal } from '../../controls/layers/show-modal.ts';
import { closestTo } from '../../controls/listen.ts';
import type { TipPlacement, WindowRect } from './place-tip-bubble.ts';
import { placeTipBubble } from './place-tip-bubble.ts';
import type { SpotlightStep } from './spotlight-steps.ts';
import { findStepTarget, lastMessageRect } from './spotlight-steps.ts';
import './spotlight-tour.css';

const bubbleWidth = 320;
const ringSpacing = 6;

export function SpotlightTour({ steps, onEnd }: { steps: SpotlightStep[]; onEnd(): void }) {
  const [{ index, backwards }, setPlace] = useState({ index: 0, backwards: false });
  const [shown, setShown] = useState<{ ring: WindowRect; placement: TipPlacement }>();
  const dialog = useRef<HTMLDialogElement>(null);
  const bubble = useRef<HTMLElement>(null);
  const step = steps[index];
  const next = () => (index + 1 < steps.length ? setPlace({ index: index + 1, backwards: false }) : onEnd());
  const back = () => index > 0 && setPlace({ index: index - 1, backwards: true });

  useLayoutEffect(() => (dialog.current ? showModal(dialog.current) : undefined), []);
  useLayoutEffect(() => {
    const control = step && findStepTarget(step);
    if (!control) {
      if (backwards && index > 0) back();
      else next();
      return;
    }
    let [frame, measured] = [0, ''];
    const follow = () => {
      const ring = ringAround(control);
      const clear = lastMessageRect();
      const size = { width: bubbleWidth, height: bubble.current?.offsetHeight ?? 0 };
      const now = { ring, placement: placeTipBubble(ring, size, { width: innerWidth, height: innerHeight }, clear) };
      if (measured !== (measured = JSON.stringify(now))) setShown(now);
      frame = requestAnimationFrame(follow);
    };
    follow();
    bubble.current?.querySelector<HTMLElement>('.primary')?.focus();
    return () => cancelAnimationFrame(frame);
  }, [index]);

  function onKey(event: KeyboardEvent): void {
    if (event.key === 'ArrowRight' || (event.key === 'Enter' && !closestTo(event, 'button'))) next();
    else if (event.key === 'ArrowLeft') back();
  }

  const { ring, placement } = shown ?? {};
  return (
    <dialog ref={dialog} class="spotlight" aria-label="Tour" onClose={onEnd} onKeyDown={onKey}>
      {ring && <div class="ring" style={inPixels({ ...ring })} />}
      <section
        ref={bubble}
        class={classes(
          'bubble',
          !placement && 'measuring',
          placement?.kind === 'sheet' && (placement.top ? 'at-top' : 'at-bottom'),
        )}
        style={
          placement && placement.kind !== 'sheet' ? inPixels({ left: placement.left, top: placement.top }) : undefined
        }
        aria-roledescription="tour step"
        aria-label={`${step?.title}, ${index + 1} of ${steps.length}`}
      >
        <h2>{step?.title}</h2>
        <p>{step?.body}</p>
        <footer>
          <span class="grow muted">
            {index + 1} / {steps.length}
          </span>
          <Button variant="ghost" onClick={onEnd}>
            Skip
          </Button>
          <Button disabled={index === 0} onClick={back}>
            Back
          </Button>
          <Button variant="primary" onClick={next}>
            {index + 1 < steps.length ? 'Next' : 'Done'}
          </Button>
        </footer>
      </section>
    </dialog>
  );
}

function ringAround(element: Element): WindowRect {
  const box = element.getBoundingClientRect();
  const [left, top] = [Math.max(0, box.left - ringSpacing), Math.max(0, box.top - ringSpacing)];
  const [right, bottom] = [
    Math.min(innerWidth, box.right + ringSpacing),
    Math.min(innerHeight, box.bottom + ringSpacing),
  ];
  return { left, top, width: right - left, height: bottom - top };
}

function inPixels(lengths: Record<string, number>): Record<string, string> {
  return Object.fromEntries(Object.entries(lengths).map(([name, length]) => [name, `${length}px`]));
}
