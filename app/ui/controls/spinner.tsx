import './spinner.css';

const smallestMark = 24;

/** A ring when small, else the app's mark drawing itself. */
export function Spinner({ size = 28, label = 'Loading' }: { size?: number; label?: string }) {
  const style = { width: `${size}px`, height: `${size}px` };
  return (
    <span class={size < smallestMark ? 'spinner ring' : 'spinner'} style={style} role="status" aria-label={label}>
      {size >= smallestMark && <AppMark size={size} />}
    </span>
  );
}

export function AppMark({ size }: { size: number }) {
  return (
    <svg class="app-mark" width={size} height={size} viewBox="9 8 46 46" aria-hidden="true">
      <path d="M15 26q17 0 17 14v10" pathLength={100} />
      <path d="M49 26q-17 0-17 14v10" pathLength={100} />
      <circle cx="32" cy="16" r="4.3" />
    </svg>
  );
}
