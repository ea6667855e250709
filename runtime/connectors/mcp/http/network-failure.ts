import { isPlainObject } from '../../../../common/json.ts';
import { McpTransportError } from '../mcp-errors.ts';

const maxCauses = 4;

/** Of a connection that never came about. */
const neverConnected = new Set([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EAI_FAIL',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENETDOWN',
  'EHOSTDOWN',
  'EADDRNOTAVAIL',
  'ERR_INVALID_URL',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'CERT_HAS_EXPIRED',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
]);

/** A connection that had come about is gone. */
export class BrokenConnection extends McpTransportError {
  constructor(sent: boolean, options?: ErrorOptions) {
    super('The connection to the app broke.', { ...options, sent });
  }
}

/** `sent`: a request that got through may have had an effect. */
export function networkFailure(error: unknown, sent: boolean): McpTransportError {
  const { code, syscall } = coded(error);
  const neverAnswered = code === 'ETIMEDOUT' && syscall !== 'read' && syscall !== 'write';
  if (neverConnected.has(code) || neverAnswered) {
    return new McpTransportError('The app could not be reached.', { refused: code === 'ECONNREFUSED', cause: error });
  }
  return new BrokenConnection(sent, { cause: error });
}

/** The failure itself or the nearest cause that has a code. */
function coded(error: unknown): { code: string; syscall?: unknown } {
  let current = error;
  for (let depth = 0; depth <= maxCauses && isPlainObject(current); depth++, current = current.cause) {
    if (typeof current.code === 'string') return { code: current.code, syscall: current.syscall };
  }
  return { code: '' };
}
