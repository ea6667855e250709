import { isPlainObject } from '../../../../common/json.ts';
import { neverConnected } from '../../../net/outgoing/may-have-been-sent.ts';
import { McpTransportError } from '../mcp-errors.ts';

const maxCauses = 4;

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
  if (neverConnected.includes(code) || neverAnswered) {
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
