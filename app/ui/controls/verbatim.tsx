import './verbatim.css';
import { useEffect, useRef } from 'preact/hooks';
import { classes } from './classes.ts';

interface VerbatimProps {
  text: string;
  label: string;
  /** It takes the room that it needs, so that nothing of it is out of sight in a box of its own. */
  whole?: boolean;
  /** The last word came into sight. */
  onEnd?(): void;
}

/** A text to be read as it is before something is allowed. A long one scrolls. */
export function Verbatim({ text, label, whole, onEnd }: VerbatimProps) {
  const end = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    if (!onEnd || !end.current) return;
    const observer = new IntersectionObserver((seen) => seen.some(({ isIntersecting }) => isIntersecting) && onEnd());
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [text]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
    <section class={classes('verbatim', whole && 'whole')} aria-label={label} tabIndex={0}>
      <pre>
        {text}
        {onEnd && <span ref={end}>{'\u200b'}</span>}
      </pre>
    </section>
  );
}
