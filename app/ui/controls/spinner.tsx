import './spinner.css';
import { AppMark } from './app-mark.tsx';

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
