import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';

export const acpCodes = { authRequired: -32000, methodNotFound: -32601, internal: -32603 };

export class AcpRpcError extends Error {
  override readonly name = 'AcpRpcError';

  constructor(
    readonly kind: 'remote' | 'closed' | 'timeout',
    readonly rpcCode: number,
    message: string,
  ) {
    super(message);
  }
}

const signInWords =
  /auth(entication|orization)? required|not (signed|logged) in|please (log|sign) ?in|unauthori[sz]ed|unauthenticated|invalid credentials|login required/i;
const limitWords = /rate.?limit|quota|usage limit|too many requests|\b429\b|resource.?exhausted|exhausted your/i;

export function acpErrorMessage({ message, data }: JsonObject): string {
  const said = typeof message === 'string' ? message : 'The agent reported an error.';
  const detail = asText(data) || asText(asObject(data).details) || asText(asObject(asObject(data).error).message);
  return firstChars(detail && detail !== said ? `${said}: ${detail}` : said, 300);
}

export function isAcpError(error: unknown, kind: AcpRpcError['kind']): error is AcpRpcError {
  return error instanceof AcpRpcError && error.kind === kind;
}

// Gemini CLI passes the HTTP status of its provider on as the error's code.

export function isAcpAuthRequired(error: unknown): boolean {
  if (!isAcpError(error, 'remote')) return false;
  return error.rpcCode === acpCodes.authRequired || error.rpcCode === 401 || signInWords.test(error.message);
}

export function isAcpLimit(error: unknown): boolean {
  return isAcpError(error, 'remote') && (error.rpcCode === 429 || limitWords.test(error.message));
}
