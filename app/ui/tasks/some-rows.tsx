import type { ComponentType } from 'preact';
import { useState } from 'preact/hooks';
import { MoreButton } from '../controls/more-button.tsx';

interface SomeRowsProps {
  ids: readonly string[];
  Row: ComponentType<{ id: string }>;
  atOnce?: number;
  /** There while the list goes on behind the ids. */
  readMore?(): Promise<void>;
}

/** A long list is drawn some rows at a time. */
export function SomeRows({ ids, Row, atOnce = 30, readMore }: SomeRowsProps) {
  const [count, setCount] = useState(atOnce);

  function showMore(): void {
    setCount(count + atOnce);
    if (ids.length < count + atOnce) void readMore?.();
  }

  return (
    <>
      {ids.slice(0, count).map((id) => (
        <Row key={id} id={id} />
      ))}
      {(ids.length > count || readMore) && <MoreButton onClick={showMore} />}
    </>
  );
}
