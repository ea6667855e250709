import type { ErrorCode, ErrorData } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject } from '../../../../common/json.ts';
import { pcText } from '../pc-text.ts';
import { needsHttps } from './needs-https.ts';

/** The message of every call that the link failed; a load error is compared with it. */
export const lostText = 'The connection to Tamsel was lost.';

export class RpcError extends Error {
  override readonly name = 'RpcError';
  readonly code: ErrorCode;

  constructor(readonly data: ErrorData) {
    super(asObject(data.details).needsSecure === true ? needsHttps() : pcText(data.message));
    this.code = data.code;
  }
}

export function linkLost(): RpcError {
  return new RpcError({ code: 'unavailable', message: lostText });
}

export function failedWith(error: unknown, ...codes: ErrorCode[]): boolean {
  return error instanceof RpcError && codes.includes(error.code);
}

export function errorDetails(error: unknown): JsonObject {
  return asObject(error instanceof RpcError && error.data.details);
}

/** Asked again, the runtime would say the same. */
export function isRefusedForGood(error: unknown): boolean {
  return failedWith(error, 'not_found', 'forbidden', 'bad_request');
}

/** The same call may well succeed later. */
export function isPassingFailure(error: unknown): boolean {
  return failedWith(error, 'unavailable', 'rate_limited', 'timeout');
}
