import { useEffect, useState } from 'preact/hooks';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';

/** "1 d 1 h 1 min"; seconds only when there is nothing larger. */
export function durationWords(ms: number): string {
  const total = Math.max(0, Math.round(ms / secondMs));
  const parts = { d: Math.floor(total / 86_400), h: Math.floor(total / 3600) % 24, min: Math.floor(total / 60) % 60 };
  return (
    Object.entries(parts)
      .flatMap(([unit, count]) => (count > 0 ? `${count} ${unit}` : []))
      .join(' ') || `${total} s`
  );
}

/** The time of this render. The view renders again each minute, each second in the last one, and rests afterwards. */
export function useCountdownNow(at: number): number {
  const [ticked, tick] = useState(0);
  useEffect(() => {
    const now = Date.now();
    if (Number.isNaN(at) || now - at > minuteMs) return undefined;
    const toLastMinute = at - minuteMs - now;
    const wait = now < at && toLastMinute <= 0 ? secondMs : minuteMs - (now % minuteMs);
    const timer = setTimeout(() => tick(ticked + 1), toLastMinute > 0 ? Math.min(wait, toLastMinute) : wait);
    return () => clearTimeout(timer);
  }, [at, ticked]);
  return Date.now();
}
