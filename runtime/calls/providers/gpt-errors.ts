import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { voiceTexts } from './voice-socket.ts';

const errorTexts: [RegExp, string][] = [
  [/invalid_api_key|authentication/i, voiceTexts.keyRefused],
  [/model_not_found|not_found/i, voiceTexts.noModel],
  [/rate_limit|quota/i, voiceTexts.rateLimited],
];

export function gptErrorCode(frame: JsonObject): string {
  const { code, type } = asObject(frame.error);
  return asText(typeof code === 'string' ? code : type);
}

export function gptErrorText(frame: JsonObject): string {
  const code = gptErrorCode(frame);
  const known = errorTexts.find(([pattern]) => pattern.test(code));
  if (known) return known[1];
  const shown = code.replace(/[^\w.-]/g, '').slice(0, 60);
  return shown ? `The realtime model reported an error (${shown}).` : 'The realtime model reported an error.';
}
