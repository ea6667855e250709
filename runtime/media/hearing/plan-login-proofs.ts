import { attempt } from '../../../common/attempt.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { fromBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { verifySignature } from '../../storage/devices/keys.ts';

const proofLabel = 'tamsel plan login v1';
const proofLifeMs = 5 * minuteMs;

/** What the phone app signs with its device key. */
export function planLoginProofText(deviceId: string, at: number): string {
  return `${proofLabel}\n${deviceId}\n${at}`;
}

/** The ChatGPT plan's login goes only to the person's own phone: a stolen device token is not enough. */
export class PlanLoginProofs {
  readonly #lastAt = new Map<string, number>();

  constructor(private readonly services: Pick<Services, 'pcs' | 'clock'>) {}

  /** A proof holds once. */
  accept(scope: CallerScope, at: number, proof: string): boolean {
    if (scope.kind !== 'device' || !scope.secure) return false;
    const { pcs, clock } = this.services;
    const { deviceId } = scope;
    if (Math.abs(clock.now() - at) > proofLifeMs || at <= (this.#lastAt.get(deviceId) ?? -1)) return false;
    const phone = pcs.phonesOf(pcs.person()).find(({ id }) => id === deviceId);
    if (!phone) return false;
    const signed = Buffer.from(planLoginProofText(deviceId, at));
    if (!attempt(() => verifySignature(fromBase64Url(phone.publicKey), signed, fromBase64Url(proof)))) return false;
    this.#lastAt.set(deviceId, at);
    return true;
  }
}
