import { eachField } from './columns.ts';
import { isPlainObject, type JsonObject } from './json.ts';

const errorCodes = [
  'bad_request',
  'not_found',
  'conflict',
  'forbidden',
  /** Nothing says it here. */
  'budget_exceeded',
  'rate_limited',
  'unavailable',
  'timeout',
  'cancelled',
  'unknown_effect',
  'internal',
] as const;

export type ErrorCode = (typeof errorCodes)[number];

/** A failure as replies, events, journals and links carry it. */
export interface ErrorData {
  code: ErrorCode;
  message: string;
  retryAfterMs?: number;
  details?: Record<string, unknown>;
}

export class OstrelError extends Error {
  override readonly name = 'OstrelError';
  readonly code: ErrorCode;
  readonly retryAfterMs?: number;
  readonly details?: Record<string, unknown>;

  constructor(
    code: ErrorCode,
    message: string,
    options: Pick<ErrorData, 'retryAfterMs' | 'details'> & ErrorOptions = {},
  ) {
    super(message, options);
    this.code = code;
    this.retryAfterMs = options.retryAfterMs;
    this.details = options.details;
  }

  toData(): ErrorData {
    const { code, message, retryAfterMs, details } = this;
    return eachField({ code, message, retryAfterMs, details });
  }
}

export function isErrorCode(value: unknown): value is ErrorCode {
  return errorCodes.includes(value as ErrorCode);
}

/** A thrown value's own words, for the log. */
export function errorText(thrown: unknown): string {
  return thrown instanceof Error ? thrown.message : String(thrown);
}

/** The `code` of a system failure, such as "ENOENT". */
export function systemErrorCode(thrown: unknown): string | undefined {
  return isPlainObject(thrown) && typeof thrown.code === 'string' ? thrown.code : undefined;
}

export function throwNotFound(what: string, details?: JsonObject): never {
  throw new OstrelError('not_found', `${what} not found.`, { details });
}

export function throwBadRequest(message: string, details?: JsonObject): never {
  throw new OstrelError('bad_request', message, { details });
}

export function throwUnavailable(message: string): never {
  throw new OstrelError('unavailable', message);
}
