import type { PairingState } from '../../../../../common/records/pairing.ts';

export type ShownRequest = PairingState['incoming'][number];

/** The PC on which it waits, when not on this one. An answer names both: another PC may show the same request. */
export function viaOf(request: ShownRequest): string | undefined {
  return 'via' in request ? request.via.deviceId : undefined;
}
