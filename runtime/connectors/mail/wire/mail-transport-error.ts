import { systemErrorCode } from '../../../../common/errors.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { isBadCertificate } from '../../../net/outgoing/bad-certificate.ts';
import { McpTransportError } from '../../mcp/mcp-errors.ts';

/** How long a mail server may take for each answer. */
export const answerMs = 60_000;

const reasons: [codes: RegExp, text: (host: string) => string][] = [
  [/^(ENOTFOUND|EAI_AGAIN)$/, (host) => `The mail server ${host} was not found.`],
  [/^ECONNREFUSED$/, (host) => `${host} refused the connection.`],
  [/^ETIMEDOUT$/, (host) => `${host} did not answer in time.`],
  [/^(ECONNRESET|EPIPE)$/, (host) => `${host} closed the connection.`],
];

/** `sent`: the server may have acted on what was asked. */
export function mailTransportError(error: unknown, host: string, sent = false): McpTransportError {
  if (error instanceof McpTransportError) return error;
  if (isBadCertificate(error)) return new McpTransportError(`The certificate of ${host} is not valid.`, { sent });
  const code = systemErrorCode(error) ?? '';
  const text = reasons.find(([codes]) => codes.test(code))?.[1](host) ?? `The connection to ${host} failed.`;
  return new McpTransportError(text, { sent });
}

/** The same failure, by somebody who knows better whether anything was changed. */
export function withSent(error: unknown, sent: boolean): unknown {
  return error instanceof McpTransportError ? new McpTransportError(error.message, { sent }) : error;
}

export function noAnswer(host: string, sent = false): McpTransportError {
  return new McpTransportError(`${host} did not answer in time.`, { sent });
}

export async function answerInTime<T>(answer: Promise<T>, host: string, ms = answerMs): Promise<T> {
  if (await waitAtMost(ms, answer)) return answer;
  throw noAnswer(host);
}
