import { asObject, asObjects, tryParseJson } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { askServer, HttpFailure, readAnswer } from '../../net/outgoing/http-json.ts';

const maxBytes = 32 * mebibyte;
const maxCodeChars = 40;

/**
 * Asks a calendar service. `who` names it in failures: an `HttpFailure` for a status outside 2xx, else an
 * `OstrelError`. Gives nothing for an empty answer.
 */
export async function jsonRequest(
  url: string,
  request: Pick<Parameters<typeof askServer>[1], 'method' | 'headers' | 'form' | 'json' | 'timeoutMs'>,
  who: string,
): Promise<unknown> {
  const { ok, status, text } = await askServer(url, { ...request, maxBytes }, who);
  if (!ok) throw new HttpFailure(status, errorCodeOf(text));
  return readAnswer(text, who);
}

/** The service's own word for a failure, wherever it puts it. */
function errorCodeOf(body: string): string | undefined {
  const { error } = asObject(tryParseJson(body));
  const { errors, status, code } = asObject(error);
  const named = [error, asObjects(errors)[0]?.reason, status, code].find((one) => typeof one === 'string');
  return named === undefined ? undefined : firstChars(String(named), maxCodeChars);
}
