import { cutText } from '../../../../common/text/cut-text.ts';

export function dataText(value: unknown, length = 2000): string {
  if (value === undefined || value === null) return '';
  return cutText(typeof value === 'string' ? value : JSON.stringify(value, null, 2), length);
}

export function DataBlock({ label, value }: { label: string; value: unknown }) {
  const text = dataText(value);
  if (!text) return null;
  return (
    <div>
      <small>{label}</small>
      <pre>{text}</pre>
    </div>
  );
}
