// What the adapters share before and after a request.

import { errorText } from '../../../../common/errors.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import { mediaModel } from '../../../models/catalog/entries/media-models.ts';
import { accountHeaders, type KeyWay } from '../../../models/http/account-headers.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import type { CallPhase } from '../http/error-marks.ts';
import { failedIn, fallbackUnavailable } from '../http/error-marks.ts';
import type { ProviderAnswer } from '../http/provider-request.ts';
import type { AdapterTarget } from './media-adapter.ts';

export async function providerKeyHeader(
  { account, apiKey }: AdapterTarget,
  way: KeyWay,
): Promise<Record<string, string>> {
  const key = await readKey(apiKey);
  if (key) return accountHeaders(key, way);
  throw fallbackUnavailable(
    `The ${account.label || account.provider} account has no saved key. Add it again in Settings › Models.`,
  );
}

/** Nothing was sent yet when it fails. */
export function readKey(apiKey: AdapterTarget['apiKey']): Promise<string | undefined> {
  return apiKey().catch((error) => {
    throw fallbackUnavailable(errorText(error));
  });
}

export function providerBaseUrl({ account }: AdapterTarget, what: string): string {
  try {
    return serverBaseUrl(account);
  } catch (error) {
    throw fallbackUnavailable(`${errorText(error) || 'The account has no valid server URL.'} (${what})`);
  }
}

/** What the table of known media models says that the model makes. */
export function listedKind(provider: string, model: string): GenerationKind | undefined {
  const does = mediaModel(provider, model)?.function;
  return does === 'tts' ? 'speech' : does === 'stt' ? undefined : does;
}

export function readJsonAnswer({ raw }: ProviderAnswer, what: string, phase: CallPhase = 'answered'): JsonObject {
  const value = tryParseJson(raw.toString());
  if (isPlainObject(value)) return value;
  throw failedIn(phase, `${what} returned an invalid answer.`);
}

/** Some servers answer a failure with status 200 and words. */
export function readAudioAnswer({ raw, type }: ProviderAnswer, what: string): Buffer {
  if (raw.length >= 16 && type !== 'application/json' && !type.startsWith('text/')) return raw;
  throw failedIn('answered', `${what} returned no audio.`);
}
