import './rows.css';
import type { ComponentChildren } from 'preact';

/** One outline around things to set, with hairlines between them. */
export function Rows({ children }: { children: ComponentChildren }) {
  return <div class="rows">{children}</div>;
}
