import './verbatim.css';

/** A text to be read as it is before something is allowed. A long one scrolls. */
export function Verbatim({ text, label }: { text: string; label: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
    <section class="verbatim" aria-label={label} tabIndex={0}>
      <pre>{text}</pre>
    </section>
  );
}
