import { OstrelError } from '../../../common/errors.ts';
import { bodyWithin } from '../../net/outgoing/bytes-within.ts';

/** Refuses a body as soon as it passes the limit, before it is decoded. `what` names it in the refusal. */
export async function readBoundedBody(response: Response, maxBytes: number, what: string): Promise<string> {
  const bytes = await bodyWithin(response, maxBytes);
  if (bytes) return new TextDecoder().decode(bytes);
  throw new OstrelError('bad_request', `${what} is larger than ${Math.round(maxBytes / 1e6)} MB.`);
}
