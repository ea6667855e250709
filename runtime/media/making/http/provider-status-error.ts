import { OstrelError } from '../../../../common/errors.ts';
import { refusalIn } from '../../../models/http/refusal-in.ts';
import { refusalOfModel } from '../../../models/http/refused-model.ts';
import { fallbackUnavailable } from './error-marks.ts';

/** A provider's own words may repeat the key or the prompt: they are judged and never shown. */
export function providerStatusError(
  status: number,
  what: string,
  { body, now }: { body: string; now: number },
): OstrelError {
  const job = what.toLowerCase();
  const known = refusalIn(body, now);
  if (known) {
    const { code, message, retryAfterMs, details } = known;
    const fallback = code === 'rate_limited' || refusalOfModel(known) !== undefined;
    return new OstrelError(code, message, { retryAfterMs, details: { ...details, ...(fallback && { fallback }) } });
  }
  switch (status) {
    case 401:
    case 403:
      return fallbackUnavailable(`The provider rejected the ${job} account. Reconnect it in Settings › Models.`);
    case 404:
      return fallbackUnavailable(`The ${job} model or endpoint was not found (HTTP 404). Choose another model.`);
    case 402:
      return fallbackUnavailable(
        `The ${job} account has no credit left (HTTP 402). Top it up or choose another model.`,
      );
    case 429:
      return new OstrelError('rate_limited', `The ${job} limit of the provider was reached. Try again later.`, {
        details: { fallback: true },
      });
    case 400:
    case 422:
      return new OstrelError(
        'bad_request',
        `The ${job} model did not accept the request (HTTP ${status}). Rephrase it or choose another model.`,
      );
    default:
      return new OstrelError('unavailable', `${what} failed (HTTP ${status}).`);
  }
}
