import { randomBytes } from 'node:crypto';
import { OstrelError } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import type { Device } from '../../../common/records/device.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { companyIdOf } from '../company/company-id-code.ts';
import { isPublicKey } from '../mesh/device-info.ts';
import type { Waker } from '../mesh/mesh-hooks.ts';
import type { RelayClient } from '../relay/relay-client.ts';
import { isWakeable } from './may-wake.ts';

const wakeMs = 10 * secondMs;
const nonceBytes = 18;

/** Starts the app on a linked PC: there a small helper waits at the meeting server while it is closed. */
export class PcWaker implements Waker {
  constructor(
    private readonly services: Pick<Services, 'identity' | 'clock' | 'devices'>,
    private readonly relay: () => Pick<RelayClient, 'find' | 'request'> | undefined,
  ) {}

  async wake(device: Device | undefined): Promise<void> {
    const { devices, identity, clock } = this.services;
    if (!isWakeable(device, devices.hooks.company))
      throw new OstrelError('not_found', 'That PC is not one of your linked PCs.');
    const { id: deviceId, name } = device;
    const fail = (text: string): never => {
      throw new OstrelError('unavailable', text, { details: { deviceId } });
    };
    const { wakeKey } = device.caps;
    if (!isPublicKey(wakeKey)) return fail(`${name} runs a Tamsel that cannot be woken yet – start it there once.`);
    const relay =
      this.relay() ??
      fail(
        'Waking goes through the meeting server, and this PC is not connected to one (Settings › Devices › Connection).',
      );
    // A helper is found as a company is: by the code of its key.
    const helper = (await relay.find(companyIdOf(wakeKey))).find(({ publicKey }) => publicKey === wakeKey);
    if (!helper) {
      return fail(
        `${name} is not waiting at the meeting server – the PC is off or asleep, has no internet, or its app was not closed from the app.`,
      );
    }
    const fingerprint = sha256Hex(fromBase64Url(wakeKey));
    const at = clock.now();
    const nonce = toBase64Url(randomBytes(nonceBytes));
    const signed = Buffer.from(`ot-wake-v1|${fingerprint}|${helper.box}|${at}|${nonce}`);
    const request = { op: 'wake', at, nonce, sig: toBase64Url(identity.sign(signed)) };
    const answer = await relay.request(fingerprint, helper.box, request, { timeoutMs: wakeMs });
    if (!isPlainObject(answer) || answer.ok !== true) fail(`${name} did not take the wake.`);
  }
}
