import './status-group.css';
import { useState } from 'preact/hooks';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { fullTime, timeOfDay } from '../../../controls/time-texts.ts';
import type { Line } from '../../../data/lines/line.ts';

/** A run of status lines, folded to its last one. */
export function StatusGroup({ lines }: { lines: readonly Line[] }) {
  const [open, setOpen] = useState(false);
  const earlier = countOf(lines.length - 1, 'earlier update');
  return (
    <div class="status-group" data-message-id={lines.at(-1)?.id}>
      {lines.length > 1 && (
        <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? `Hide ${earlier}` : earlier}
        </button>
      )}
      {(open ? lines : lines.slice(-1)).map(({ id, meta, body, createdAt }) => (
        <p key={id}>
          {meta.status?.text ?? body} · <time title={fullTime(createdAt)}>{timeOfDay(createdAt)}</time>
        </p>
      ))}
    </div>
  );
}
