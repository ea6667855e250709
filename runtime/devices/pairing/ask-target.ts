import { attempt } from '../../../common/attempt.ts';
import type { TypedCode } from '../../../common/devices/pair-code.ts';
import { type ErrorCode, errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import { companyIdOf, myIdOf } from '../company/company-id-code.ts';
import { type DeviceCert, readDeviceCert } from '../company/signed-formats.ts';
import { newEphemeral, sharedSecret } from '../link/agreement.ts';
import { type DeviceInfo, peerAddresses, readDeviceInfo } from '../mesh/device-info.ts';
import {
  bytesOf,
  commitment,
  type Meaning,
  matchCode,
  newNonce,
  nonceOf,
  sessionKey,
  signedBytes,
  transcript,
  verifySide,
} from './pairing-crypto.ts';

/** A device that answered for a typed code, and what proved it. */
export interface FoundDevice {
  deviceId: string;
  pub: string;
  /** Of which one may be "relay:" and a fingerprint. */
  addresses: string[];
  proof: DeviceCert;
}

export type Post = (
  address: string,
  message: JsonObject,
  options: { timeoutMs: number; signal?: AbortSignal },
) => Promise<JsonObject>;

/** One exchange with a device that was found. */
export interface Exchange {
  address: string;
  session: string;
  info: DeviceInfo;
  companyKey: string;
  meaning: Meaning;
  company: string;
  person: string;
  /** Whose device it is. Older ones don't say. */
  owner: string;
  key: Uint8Array;
  t: Uint8Array;
  commit: string;
  ephemeral: readonly [Uint8Array, Uint8Array];
}

export const askMs = 15_000;
const maxReasonChars = 300;
const refusalCodes: readonly ErrorCode[] = [
  'bad_request',
  'not_found',
  'conflict',
  'forbidden',
  'rate_limited',
  'unavailable',
];
const notProved =
  'The other device could not prove its identity – or one of the two runs an older Tamsel: update both.';

/** The answer of another device, or its refusal thrown. */
export function answerOf(value: unknown): JsonObject {
  const answer = asObject(value);
  if (answer.ok === true) return answer;
  const { code, message, retryAfterMs } = asObject(answer.error);
  const text = asText(message).slice(0, maxReasonChars) || 'The other device refused the request.';
  const wait = typeof retryAfterMs === 'number' && retryAfterMs > 0 ? { retryAfterMs } : {};
  throw new OstrelError(refusalCodes.find((known) => known === code) ?? 'forbidden', text, wait);
}

export async function askTarget(
  found: FoundDevice,
  { code, place }: TypedCode,
  self: object,
  { post, log }: { post: Post; log: Log },
): Promise<Exchange> {
  const own = newEphemeral();
  const ask = { kind: 'remote1', v: 2, device: self, eph: toBase64Url(own.publicKey), code, place };
  let limited: unknown;
  for (const address of found.addresses) {
    const given = await post(address, ask, { timeoutMs: askMs }).catch((error) =>
      log.debug('pairing address did not answer', { address, error: errorText(error) }),
    );
    if (!isPlainObject(given)) continue;
    // Each way to it is counted by itself.
    if (asObject(given.error).code === 'rate_limited') {
      limited ??= given;
      continue;
    }
    const answer = answerOf(given);
    const info = readDeviceInfo(answer.device);
    const theirs = bytesOf(answer.eph);
    const [commit, session] = [asText(answer.commit), asText(answer.session)];
    const meaning = meaningIn(answer);
    if (!info || !theirs || !commit || !session || !meaning) throwBadRequest('Update Tamsel on the other device.');
    const cert = readDeviceCert(answer.cert, info.pub);
    const names = cert && (meaning.kind === 'company' ? companyIdOf(cert.company) : myIdOf(cert.company, meaning.user));
    const isFound = info.id === found.deviceId && info.pub === found.pub && cert?.company === found.proof.company;
    if (names !== code || !isFound)
      throw new OstrelError('forbidden', 'A different device answered than the one found under this code.');
    const t = transcript([asObject(answer.device), self], [theirs, own.publicKey], commit, meaning);
    const key = attempt(() => sessionKey(sharedSecret(own.privateKey, theirs), t));
    if (!key) throw new OstrelError('forbidden', notProved);
    return {
      address,
      session,
      meaning,
      key,
      t,
      commit,
      ephemeral: [theirs, own.publicKey],
      info: { ...info, addresses: peerAddresses([address, ...info.addresses]) },
      companyKey: found.proof.company,
      company: asText(answer.company),
      person: asText(answer.person),
      owner: asText(answer.owner),
    };
  }
  if (limited) answerOf(limited);
  log.info('pairing request: no address answered', { deviceId: found.deviceId });
  throw new OstrelError('unavailable', 'The other device is not reachable.');
}

/** Proves this device, checks the other, and gives the four digits that both show. */
export async function reveal(
  { address, session, t, commit, ephemeral: [theirs, own], info }: Exchange,
  sign: (data: Uint8Array) => Uint8Array,
  post: Post,
): Promise<string> {
  const nb = newNonce();
  const message = { kind: 'remote2', session, nb: toBase64Url(nb), sig: toBase64Url(sign(signedBytes('B', t))) };
  const answer = answerOf(await post(address, message, { timeoutMs: askMs }));
  const na = nonceOf(answer.na);
  if (!na || commitment(theirs, own, na) !== commit || !verifySide(info.pub, 'A', t, answer.sig))
    throw new OstrelError('forbidden', notProved);
  return matchCode(t, na, nb);
}

function meaningIn({ kind, user }: JsonObject): Meaning | undefined {
  if (kind === 'company') return { kind };
  return kind === 'personal' && Number.isSafeInteger(user) ? { kind, user: Number(user) } : undefined;
}
