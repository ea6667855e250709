import { OstrelError } from '../../../../../common/errors.ts';
import { asObjects, asText, type JsonObject } from '../../../../../common/json.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { firstChars, oneLine } from '../../../../../common/text/cut-text.ts';
import type { GenerationKind } from '../../generation-kinds.ts';
import { generationKinds } from '../../generation-kinds.ts';
import { failedIn, phaseDetails } from '../../http/error-marks.ts';
import type { ProviderAnswer, ProviderCallContext } from '../../http/provider-request.ts';
import { providerRequest } from '../../http/provider-request.ts';
import { mediaMaxBytes } from '../../http/sniff-answer.ts';
import { readJsonAnswer } from '../adapter-steps.ts';
import { fetchResultFile } from '../fetch-result-file.ts';
import { pollUntilDone } from '../waiting.ts';

const smallAnswerBytes = 256 * 1024;

interface GeminiJob {
  kind: Exclude<GenerationKind, 'sound'>;
  base: string;
  headers: Record<string, string>;
  call: ProviderCallContext;
}

/** The block that holds what was made, and what the model said beside it. */
export async function geminiInteraction(
  { kind, base, headers, call }: GeminiJob,
  fields: JsonObject,
): Promise<{ block: JsonObject; said: string }> {
  const { what } = generationKinds[kind];
  const max = kind === 'video' ? 64 * mebibyte : Math.ceil(1.4 * mediaMaxBytes[kind]) + smallAnswerBytes;
  const json = { ...fields, store: false };
  const sent = await providerRequest(call, { what, url: `${base}/interactions`, json, headers, max }).catch((error) => {
    if (kind === 'speech' || !(error instanceof OstrelError) || error.code !== 'rate_limited') throw error;
    throw new OstrelError(
      'rate_limited',
      `${what}: the Gemini API limit was reached. Image, music and video models have no free tier – they need a key with billing turned on (Google AI Studio).`,
      { details: error.details, retryAfterMs: error.retryAfterMs },
    );
  });
  const { steps, status } = readJsonAnswer(sent, what);
  const blocks = asObjects(steps).flatMap(({ type, content }) => (type === 'model_output' ? asObjects(content) : []));
  const said = blocks
    .flatMap(({ type, text }) => (type === 'text' ? asText(text) : []))
    .join('\n')
    .trim();
  if (status === 'failed' || status === 'cancelled') {
    throw new OstrelError(
      'unavailable',
      `${what} failed on the Gemini API (its safety filters may have blocked it).${quoted(said)}`,
    );
  }
  const wanted = kind === 'image' || kind === 'video' ? kind : 'audio';
  const block = blocks.findLast(({ type, data, uri }) => type === wanted && (asText(data) || asText(uri)));
  if (!block) throw failedIn('answered', `${what} returned no ${kind === 'speech' ? 'audio' : kind}.${quoted(said)}`);
  return { block, said };
}

/** Only the file's name is taken from the link: the key goes to the account's own server. */
export async function geminiFile({ kind, base, headers, call }: GeminiJob, uri: string): Promise<ProviderAnswer> {
  const { what } = generationKinds[kind];
  const name = /\/files\/([a-z\d][a-z\d-]{0,39})/i.exec(uri)?.[1];
  if (!name) throw failedIn('answered', `${what} returned no usable file.`);
  const url = `${base}/files/${name}`;
  await pollUntilDone(call, what, async () => {
    const { state } = readJsonAnswer(
      await providerRequest(call, { what, url, method: 'GET', headers, max: smallAnswerBytes }),
      what,
    );
    if (state === 'FAILED') throw failedIn('answered', `${what} failed while the Gemini API stored the file.`);
    return state === 'ACTIVE' || undefined;
  }).catch((error) => {
    throw error instanceof OstrelError
      ? new OstrelError(error.code, error.message, { details: phaseDetails('answered') })
      : failedIn('answered', `${what} did not finish.`);
  });
  return fetchResultFile(call, `${url}:download?alt=media`, kind, headers);
}

function quoted(said: string): string {
  const words = oneLine(said);
  return words && ` The model answered: "${firstChars(words, 200)}${words.length > 200 ? '…' : ''}"`;
}
