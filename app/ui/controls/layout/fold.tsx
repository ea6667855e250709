import './fold.css';
import type { ComponentChildren } from 'preact';
import { Icon } from '../icon.tsx';

/** What few people need, behind a line that opens it. */
export function Fold({ label, children }: { label: ComponentChildren; children: ComponentChildren }) {
  return (
    <details class="fold">
      <summary>
        <Icon name="caret-right" size={12} />
        {label}
      </summary>
      {children}
    </details>
  );
}
