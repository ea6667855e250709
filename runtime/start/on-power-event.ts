import type { PowerEvent } from '../../common/desktop/host-adapter.ts';
import type { Services } from '../services.ts';

/** Timers stand still while the PC sleeps, so what fell due meanwhile is looked for at once. */
export function onPowerEvent({ scheduler, accounts, calendarSources }: Services, event: PowerEvent): void {
  if (event === 'resume' || event === 'unlock') {
    scheduler.arm();
    calendarSources.resumed();
  }
  if (event === 'resume' || event === 'unlock' || event === 'online') accounts.monitor.resume();
}
