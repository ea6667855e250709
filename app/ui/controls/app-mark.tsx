import './app-mark.css';

export function AppMark({ size }: { size: number }) {
  return (
    <svg class="app-mark" width={size} height={size} viewBox="9 8 46 46" aria-hidden="true">
      <path d="M15 26q17 0 17 14v10" pathLength={100} />
      <path d="M49 26q-17 0-17 14v10" pathLength={100} />
      <circle cx="32" cy="16" r="4.3" />
    </svg>
  );
}
