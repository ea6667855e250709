import type { UsageWindow } from '../../../../../common/records/account.ts';
import { Meter } from '../../../controls/meter.tsx';
import { percentLeft, resetsText, windowLabel } from './limit-readings.ts';

const lowPercent = 10;

export function WindowMeter({ window, now, withReset }: { window: UsageWindow; now: number; withReset?: boolean }) {
  const left = percentLeft(window, now);
  const reset = left !== undefined && window.resetsAt ? resetsText(window.resetsAt, now) : '–';
  return (
    <Meter
      label={windowLabel(window.name)}
      value={left ?? 0}
      reading={left === undefined ? '–' : `${left}% left`}
      note={withReset ? reset : undefined}
      tone={left !== undefined && left <= lowPercent ? 'warn' : 'default'}
    />
  );
}
