import { refuseNotBuilt } from '../../not-built.ts';

export class HttpFailure extends Error {
  override readonly name = 'HttpFailure';

  constructor(
    readonly status: number,
    /** The service's own word for it, at most 40 characters. */
    readonly code?: string,
  ) {
    super(code ? `HTTP ${status} (${code})` : `HTTP ${status}`);
  }
}

interface JsonRequest {
  /** GET, or POST with a body, unless given. */
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** Sent as JSON, in place of `body`. */
  json?: unknown;
  timeoutMs?: number;
}

/**
 * Asks a calendar service. `who` names it in failures: an `HttpFailure` for a status outside 2xx, else an
 * `OstrelError`. Gives nothing for an empty answer.
 */
export function jsonRequest(_url: string, _request: JsonRequest, _who: string): Promise<unknown> {
  refuseNotBuilt('jsonRequest');
}
