import { useEffect, useState } from 'preact/hooks';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';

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
