import './centered.css';
import './empty-state.css';
import type { ComponentChildren } from 'preact';

export function EmptyState({ children }: { children: ComponentChildren }) {
  return <p class="empty-state">{children}</p>;
}

/** Stands where something is still being read. In a `Page`, what follows its group waits with it. */
export function Loading() {
  return <p class="empty-state loading">Loading…</p>;
}

/** Fills its pane, with the content in the middle. */
export function Centered({ children }: { children: ComponentChildren }) {
  return <div class="centered">{children}</div>;
}
