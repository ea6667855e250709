import { errorText } from '../../../../common/errors.ts';
import { asObject, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { redactTokens } from '../../../../common/redaction/redact-tokens.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Outside } from '../../../outside/outside.ts';

const answerLimitMs = 20 * secondMs;

/** What a door to the live voice needs of whoever comes. */
export interface LivePass {
  headers: Record<string, string>;
  /** What no error may show. */
  secrets: string[];
}

export class LiveCallError extends Error {
  override readonly name = 'LiveCallError';

  /** 0 without any answer. */
  constructor(
    readonly status: number,
    text: string,
    secrets: string[],
  ) {
    super(redactTokens(text, secrets));
  }
}

/** Gives the provider's answer to the device's offer, and the call's id there. */
export async function createLiveCall(
  outside: Outside,
  { headers, secrets }: LivePass,
  url: string,
  body: object,
): Promise<{ sdp: string; id: string }> {
  const response = await modelFetch(outside)(url, {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(answerLimitMs),
  }).catch((error) => {
    throw new LiveCallError(0, errorText(error) || 'no connection', secrets);
  });
  const text = await response.text().catch(() => '');
  const answer = asObject(tryParseJson(text));
  if (!response.ok) throw new LiveCallError(response.status, refusalText(answer, text, response.status), secrets);

  const sdp = asText(asObject(answer.transport).sdp) || asText(answer.sdp) || text;
  const place = /rtc_[\w-]+/.exec(response.headers.get('location') ?? '')?.[0];
  const id =
    place ?? response.headers.get('openai-session-id') ?? (asText(asObject(answer.session).id) || asText(answer.id));
  if (!sdp.startsWith('v=') || !id) throw new LiveCallError(502, 'The voice service answered without a call.', secrets);
  return { sdp, id };
}

function refusalText({ error, detail }: JsonObject, body: string, status: number): string {
  const said = asText(error) || asText(asObject(error).message) || asText(detail) || body;
  return firstChars(said, 300) || `HTTP ${status}`;
}
