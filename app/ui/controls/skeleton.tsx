import './skeleton.css';

/** Holds the place of a line of text that is loading. */
export function Skeleton({ width = '100%' }: { width?: string }) {
  return <span class="skeleton" style={{ width }} aria-hidden="true" />;
}
