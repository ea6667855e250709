import type { ComponentType } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../controls/button.tsx';

interface SomeRowsProps {
  ids: readonly string[];
  Row: ComponentType<{ id: string }>;
}

const rowsAtOnce = 30;

/** A long list is drawn thirty rows at a time. */
export function SomeRows({ ids, Row }: SomeRowsProps) {
  const [count, setCount] = useState(rowsAtOnce);
  return (
    <>
      {ids.slice(0, count).map((id) => (
        <Row key={id} id={id} />
      ))}
      {ids.length > count && (
        <Button variant="ghost" onClick={() => setCount(count + rowsAtOnce)}>
          Show more
        </Button>
      )}
    </>
  );
}
