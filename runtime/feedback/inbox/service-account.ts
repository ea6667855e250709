import { createPrivateKey, sign } from 'node:crypto';
import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';

/** What is used of the key file that the cloud provider issues. */
export interface ServiceAccount {
  email: string;
  privateKey: string;
  keyId?: string;
  project?: string;
}

const dataScope = 'https://www.googleapis.com/auth/datastore';
const lifeSeconds = 3600;

export function parseServiceAccount(text: string): ServiceAccount {
  const file = tryParseJson(text);
  if (file === undefined) throwBadRequest('The service account file is not JSON.');
  if (!isPlainObject(file) || file.type !== 'service_account') {
    throwBadRequest('This is not a Google service account key file (type "service_account").');
  }
  const { client_email: email, private_key: privateKey, private_key_id: keyId, project_id: project } = file;
  if (typeof email !== 'string' || email.length > 254 || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) {
    throwBadRequest('The service account file has no client_email.');
  }
  if (typeof privateKey !== 'string' || !privateKey.includes('-----BEGIN PRIVATE KEY-----')) {
    throwBadRequest('The service account file has no private key.');
  }
  if (attempt(() => createPrivateKey(privateKey))?.asymmetricKeyType !== 'rsa') {
    throwBadRequest("The service account's private key cannot be read.");
  }
  return {
    email,
    privateKey,
    keyId: typeof keyId === 'string' && /^[a-z\d]{1,128}$/i.test(keyId) ? keyId : undefined,
    project: typeof project === 'string' ? project : undefined,
  };
}

/** The signed request for an access token (RFC 7523). */
export function serviceAccountAssertion(
  { email, privateKey, keyId }: ServiceAccount,
  now: number,
  tokenUrl: string,
): string {
  const issuedAt = Math.floor(now / secondMs);
  const header = { alg: 'RS256', typ: 'JWT', kid: keyId };
  const claims = { iss: email, scope: dataScope, aud: tokenUrl, iat: issuedAt, exp: issuedAt + lifeSeconds };
  const input = [header, claims].map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  return `${input}.${sign('RSA-SHA256', Buffer.from(input), privateKey).toString('base64url')}`;
}
