import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { asObject, asText } from '../../common/json.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import type { Outside } from '../outside/outside.ts';
import type { Services } from '../services.ts';
import { fromBase64Url } from '../storage/devices/encodings.ts';

/** The maker's project in the cloud document store. */
export interface Receiver {
  /** X25519, as base64url. */
  publicKey: string;
  project: string;
  apiKey: string;
  /** An emulator in place of the store. */
  endpoint?: string;
}

/** Nothing in a build that ships no valid `feedback/receiver.json`. */
export function readReceiver({
  paths,
  host,
  outside,
}: Pick<Services, 'paths' | 'host' | 'outside'>): Receiver | undefined {
  const file =
    (!host.app.packaged && outside.env.OSTREL_FEEDBACK_RECEIVER) || join(paths.resources, 'feedback', 'receiver.json');
  const raw = asObject(attempt(() => JSON.parse(readFileSync(file, 'utf8'))));
  const [publicKey, project, apiKey] = [asText(raw.publicKey), asText(raw.project), asText(raw.apiKey)];
  const endpoint = asText(raw.endpoint).replace(/\/+$/, '') || undefined;
  const isValid =
    attempt(() => fromBase64Url(publicKey))?.length === 32 &&
    /^[a-z][a-z0-9-]{4,28}[a-z0-9]$/.test(project) &&
    /^[\w-]{20,100}$/.test(apiKey) &&
    (!endpoint || /^https?:$/.test(tryParseUrl(endpoint)?.protocol ?? ''));
  return isValid ? { publicKey, project, apiKey, endpoint } : undefined;
}

export function documentStoreBase({ addresses }: Outside, { endpoint, project }: Receiver): string {
  return `${endpoint ?? addresses.documentStore}/v1/projects/${encodeURIComponent(project)}/databases/(default)/documents`;
}
