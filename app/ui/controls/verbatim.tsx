import './verbatim.css';
import { useEffect, useRef } from 'preact/hooks';

interface VerbatimProps {
  text: string;
  label: string;
  /** The last word came into sight. */
  onEnd?(): void;
}

/** A text to be read as it is before something is allowed. A long one scrolls. */
export function Verbatim({ text, label, onEnd }: VerbatimProps) {
  const end = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    if (!onEnd || !end.current) return;
    const observer = new IntersectionObserver((seen) => seen.some(({ isIntersecting }) => isIntersecting) && onEnd());
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [text]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
    <section class="verbatim" aria-label={label} tabIndex={0}>
      <pre>
        {text}
        {onEnd && <span ref={end}>{'\u200b'}</span>}
      </pre>
    </section>
  );
}
