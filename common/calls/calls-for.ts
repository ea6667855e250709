import type { ListedCall } from '../records/call.ts';
import type { CallerScope } from '../rpc.ts';

/** For every caller but colleagues. On a phone a call rings as that phone may, and not as the PC does. */
export function callsFor(scope: CallerScope, calls: readonly ListedCall[]): ListedCall[] {
  const own = calls.filter(({ colleagues }) => !colleagues);
  if (scope.kind !== 'device') return own;
  return own.map(({ phones, ...call }) => (phones ? { ...call, alert: phones[scope.deviceId] ?? 'display' } : call));
}
