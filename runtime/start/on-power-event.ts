import type { Services } from '../services.ts';
import type { PowerEvent } from '../storage/host/host-adapter.ts';

/** Timers stand still while the PC sleeps, so what fell due meanwhile is looked for at once. */
export function onPowerEvent({ scheduler, accounts, calendarSources }: Services, event: PowerEvent): void {
  if (event === 'resume' || event === 'unlock') {
    scheduler.arm();
    calendarSources.resumed();
  }
  if (event === 'resume' || event === 'unlock' || event === 'online') accounts.monitor.resume();
}
