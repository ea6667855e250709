import type { ComponentType } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../controls/button.tsx';

interface SomeRowsProps {
  ids: readonly string[];
  Row: ComponentType<{ id: string }>;
  atOnce?: number;
}

/** A long list is drawn some rows at a time. */
export function SomeRows({ ids, Row, atOnce = 30 }: SomeRowsProps) {
  const [count, setCount] = useState(atOnce);
  return (
    <>
      {ids.slice(0, count).map((id) => (
        <Row key={id} id={id} />
      ))}
      {ids.length > count && (
        <Button variant="ghost" onClick={() => setCount(count + atOnce)}>
          Show more
        </Button>
      )}
    </>
  );
}
