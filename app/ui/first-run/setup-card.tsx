import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { AppMark } from '../controls/app-mark.tsx';

interface SetupCardProps {
  id: string;
  title: string;
  /** Its place among the two steps; the welcome has the app's mark instead. */
  step?: 1 | 2;
  /** Only a way aside, with neither. */
  plain?: boolean;
  busy: boolean;
  children: ComponentChildren;
}

export function SetupCard({ id, title, step, plain, busy, children }: SetupCardProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // The button that led here is gone, and the keyboard's place with it.
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus({ preventScroll: true });
  }, []);
  return (
    <section class="stack" id={id} data-card={id} aria-label={title} aria-busy={busy}>
      <header>
        {step && <small aria-live="polite">Step {step} of 2</small>}
        {!step && !plain && <AppMark size={44} />}
        <h2 ref={heading} tabIndex={-1}>
          {title}
        </h2>
      </header>
      {children}
    </section>
  );
}
