import { isPlainObject } from '../../../../common/json.ts';

const codexKinds = ['serverOverloaded', 'internalServerError', 'flexUnavailable'];
const codexConnectionFailures = [
  'httpConnectionFailed',
  'responseStreamConnectionFailed',
  'responseStreamDisconnected',
  'responseTooManyFailedAttempts',
];

export function overloadedText(providerName: string): string {
  return `${providerName} is overloaded or unreachable right now.`;
}

export function isClaudeOverload(errorKind: string | undefined, text: string): boolean {
  const apiError = /^API Error:?\s*\(?(?:5\d\d|Repeated 529|Connection error|Request timed out)/i;
  return errorKind === 'server_error' || apiError.test(text) || /overloaded_error/i.test(text);
}

/** Codex names the kind of an error as a text, or as the key of an object with its details. */
export function isCodexOverload(errorInfo: unknown): boolean {
  if (!isPlainObject(errorInfo)) return codexKinds.some((kind) => kind === errorInfo);
  return codexConnectionFailures.some((kind) => {
    const failure = errorInfo[kind];
    const status = isPlainObject(failure) ? failure.httpStatusCode : undefined;
    return kind in errorInfo && (typeof status !== 'number' || status >= 500 || status === 408);
  });
}

/** The text with which an Agent Client Protocol agent closed its connection. */
export function isAcpOverload(text: string): boolean {
  const failure = /(?:status|code|HTTP)[\s:"'=]*(?:50[0234]|529)\b|overloaded|ECONNRESET|socket hang up|fetch failed/i;
  return failure.test(text) || text.includes('UNAVAILABLE');
}
