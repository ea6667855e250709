import { useMemo } from 'preact/hooks';
import { useGrowingCount } from '../use-growing-count.tsx';
import './plain-text.css';

/** Whole lines where it can: at most 200 of them, or 20,000 characters of one. */
const piece = /(?:[^\n]{0,500}\n){1,200}|[^\n]{1,20000}\n?/gu;

/** A long text is laid out only as far as the person scrolls. */
export function PlainText({ text }: { text: string }) {
  const pieces = useMemo(() => text.match(piece) ?? [], [text]);
  const { count, end } = useGrowingCount(pieces.length, 4);
  return (
    <>
      <pre class="plain-text">
        {pieces.slice(0, count).map((part, at) => (
          <span key={at}>{part}</span>
        ))}
      </pre>
      {end}
    </>
  );
}

/** For a file whose formatted form would hold up the page. */
export function SourceInstead({ text }: { text: string }) {
  return (
    <>
      <small>This file is too complex to format here, so it shows as plain text.</small>
      <PlainText text={text} />
    </>
  );
}
