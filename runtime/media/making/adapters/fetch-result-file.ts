import { OstrelError } from '../../../../common/errors.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { generationKinds } from '../generation-kinds.ts';
import { failedIn, phaseDetails } from '../http/error-marks.ts';
import type { ProviderAnswer, ProviderCallContext } from '../http/provider-request.ts';
import { providerRequest } from '../http/provider-request.ts';
import { isSafeLink } from '../http/send-request.ts';
import { mediaMaxBytes } from '../http/sniff-answer.ts';
import { retryOnceIfTransient } from './waiting.ts';

/** Downloads what was made, and so is paid for: each failure has the phase "answered". */
export async function fetchResultFile(
  call: ProviderCallContext,
  url: unknown,
  kind: GenerationKind,
  headers?: Record<string, string>,
): Promise<ProviderAnswer> {
  const { what } = generationKinds[kind];
  if (!isSafeLink(url)) throw failedIn('answered', `${what} returned no usable file link.`);
  try {
    return await retryOnceIfTransient(call, what, () =>
      providerRequest(call, { what, url, method: 'GET', headers, follow: true, max: mediaMaxBytes[kind] }),
    );
  } catch (error) {
    throw error instanceof OstrelError && ['timeout', 'cancelled'].includes(error.code)
      ? new OstrelError(error.code, error.message, { details: phaseDetails('answered') })
      : failedIn('answered', `${what} was made, but its file could not be downloaded (the link may have expired).`);
  }
}
