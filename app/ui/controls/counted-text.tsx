import { softBreaks } from './soft-breaks.tsx';

/** A text in a live region. A screen reader says its percentage with the rest, and not anew each time it has grown. */
export function CountedText({ text }: { text: string }) {
  return (
    <>
      {text.split(/(\d+ %)/).map((part, index) =>
        index % 2 === 0 ? (
          softBreaks(part)
        ) : (
          <span key={index} aria-live="off">
            {part}
          </span>
        ),
      )}
    </>
  );
}
