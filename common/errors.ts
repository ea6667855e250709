import { dropUndefined } from './columns.ts';
import { isPlainObject, type JsonObject } from './json.ts';

const errorCodes = [
  'bad_request',
  'not_found',
  'conflict',
  'forbidden',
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
    return dropUndefined({ code, message, retryAfterMs, details });
  }
}

export function isErrorCode(value: unknown): value is ErrorCode {
  return errorCodes.includes(value as ErrorCode);
}

/** The internal text promises a log entry: whoever hands it on logs the failure's own text first. */
export function errorData(thrown: unknown): ErrorData {
  if (thrown instanceof OstrelError) return thrown.toData();
  if (isPlainObject(thrown) && isErrorCode(thrown.code) && typeof thrown.message === 'string') {
    return { code: thrown.code, message: thrown.message };
  }
  return fsErrorData(thrown) ?? { code: 'internal', message: 'Something went wrong. It was logged.' };
}

/** The next start rescues the rest. */
export const damagedText =
  'Part of the data file is damaged. Restart Tamsel: it then saves all that can still be read, and says what is lost.';

export function fsErrorData(thrown: unknown): ErrorData | undefined {
  if (!isPlainObject(thrown) || String(thrown.syscall).startsWith('spawn')) return undefined;
  const path = typeof thrown.path === 'string' && thrown.path ? thrown.path : undefined;
  switch (thrown.code) {
    case 'EACCES':
    case 'EPERM':
      return {
        code: 'forbidden',
        message: `No permission for ${path ?? 'this path'}. Use a path in the workspace folder instead, or get access to it.`,
      };
    case 'EROFS':
      return {
        code: 'forbidden',
        message: `${path ?? 'This path'} is on a read-only disk. Use a path in the workspace folder instead.`,
      };
    case 'ENOENT':
      return {
        code: 'not_found',
        message: `No file or folder at ${path ?? 'this path'}. Check the path and its spelling.`,
      };
    case 'ENOSPC':
    case 'SQLITE_FULL':
      return { code: 'internal', message: 'The disk is full. Free some space, then try again.' };
    case 'SQLITE_CORRUPT':
    case 'SQLITE_CORRUPT_INDEX':
    case 'SQLITE_CORRUPT_VTAB':
      return { code: 'internal', message: damagedText };
    default:
      return undefined;
  }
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
