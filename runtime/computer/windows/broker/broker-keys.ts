import { createCipheriv, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { asObject, tryParseJson } from '../../../../common/json.ts';

/** The numbers that each side draws for one connection. */
export interface Nonces {
  broker: Buffer;
  runtime: Buffer;
}

export const nonceBytes = 16;
const ivBytes = 12;
const labels = { hello: 'tamsel-broker/runtime', proof: 'tamsel-broker/broker', session: 'tamsel-broker/session' };

/** What only holders of the installation key can say about a connection. */
export function derive(what: keyof typeof labels, key: Buffer, { broker, runtime }: Nonces): Buffer {
  return createHmac('sha256', key).update(`${labels[what]}\0`).update(broker).update(runtime).digest();
}

/** It takes the same time wherever the first difference lies. */
export function isProof(given: Buffer, expected: Buffer): boolean {
  return given.length === expected.length && timingSafeEqual(given, expected);
}

const secretParts: Record<string, { field: string; as: string }> = {
  type: { field: 'text', as: 'type_secret' },
  act: { field: 'value', as: 'act' },
  signin_store: { field: 'password', as: 'signin_store' },
};

/** A request as it goes through the pipe: what is typed, set or stored leaves the line, and travels sealed for it alone. */
export function sealRequest(line: string, sessionKey: Buffer): string {
  const request = asObject(tryParseJson(line));
  const part = typeof request.op === 'string' && Object.hasOwn(secretParts, request.op) && secretParts[request.op];
  if (!part) return line;
  const { [part.field]: secret, ...args } = asObject(request.args);
  if (typeof secret !== 'string') return line;
  const iv = randomBytes(ivBytes);
  const cipher = createCipheriv('aes-256-gcm', sessionKey, iv).setAAD(Buffer.from(`${request.id}:${part.as}`));
  const text = Buffer.concat([cipher.update(secret, 'utf8'), cipher.final()]);
  const sealed = Buffer.concat([iv, cipher.getAuthTag(), text]).toString('base64');
  return JSON.stringify({ ...request, op: part.as, args: { ...args, sealed } });
}
