import type { ListedCall } from '../records/call.ts';

/** On a phone a call rings as that phone may, and not as the PC does. */
export function callsForPhone(calls: readonly ListedCall[], deviceId: string): ListedCall[] {
  return calls.map(({ phones, ...call }) => (phones ? { ...call, alert: phones[deviceId] ?? 'display' } : call));
}
