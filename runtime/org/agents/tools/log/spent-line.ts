import { addDays, localDate, localInstant } from '../../../../../common/time/local-time.ts';
import type { Services } from '../../../../services.ts';
import { personZone } from '../../../../storage/person-zone.ts';

/** What models, apps and purchases cost today and yesterday, for whoever is asked about it. */
export function spentLine(services: Services, { id, name }: { id: string; name: string }): string {
  const zone = personZone(services);
  const today = localDate(services.clock.now(), zone);
  const midnight = (days: number) => localInstant(addDays(today, days), 0, zone);
  const spent = (agentId?: string) =>
    (['yesterday', 'today'] as const)
      .map((day, index) => {
        const sums = services.spend.totals({ agentId, since: midnight(index - 1), until: midnight(index) });
        const amounts = sums.map(({ currency, amount }) => `${amount.toFixed(2)} ${currency}`);
        return `${amounts.join(' + ') || 'nothing'} ${day}`;
      })
      .join(', ');
  return `Spent by ${name}: ${spent(id)}. By all agents together: ${spent()}.`;
}
