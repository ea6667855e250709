import { useState } from 'preact/hooks';
import { cutText } from '../../../../common/text/cut-text.ts';
import { Button } from '../../controls/button.tsx';

const shownAtFirst = 2000;

export function dataText(value: unknown, length = Infinity): string {
  if (value === undefined || value === null) return '';
  return cutText(typeof value === 'string' ? value : JSON.stringify(value, null, 2), length);
}

export function DataBlock({ label, value }: { label: string; value: unknown }) {
  const [all, setAll] = useState(false);
  const text = dataText(value);
  if (!text) return null;
  return (
    <div>
      <small>{label}</small>
      <pre>{all ? text : cutText(text, shownAtFirst)}</pre>
      {text.length > shownAtFirst && !all && (
        <Button variant="ghost" onClick={() => setAll(true)}>
          Show all
        </Button>
      )}
    </div>
  );
}
