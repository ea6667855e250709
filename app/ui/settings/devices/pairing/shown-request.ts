import type { PairingState } from '../../../../../common/records/pairing.ts';

export type ShownRequest = PairingState['incoming'][number];

/** Those that the person expects, and the others, which may be a crowd. */
export function sortRequests(requests: readonly ShownRequest[]): { expected: ShownRequest[]; others: ShownRequest[] } {
  return {
    expected: requests.filter(({ hasPlace }) => hasPlace),
    others: requests.filter(({ hasPlace }) => !hasPlace),
  };
}

/** The PC on which it waits, when not on this one. An answer names both: another PC may show the same request. */
export function viaOf(request: ShownRequest): string | undefined {
  return 'via' in request ? request.via.deviceId : undefined;
}
