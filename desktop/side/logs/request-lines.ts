import type { JsonObject } from '../../../common/json.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { isSensitiveName } from '../../../common/redaction/sensitive-names.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import type { ResponseBody } from '../reading/response-body.ts';
import { keptText, type Redact } from './log-text.ts';

export interface LoggedRequest {
  id: string;
  method: string;
  url: string;
  type: string;
  /** In the browser's seconds, as `end` is. */
  start: number;
  wall: number;
  reqHeaders: JsonObject;
  status?: number;
  statusText?: string;
  mime?: string;
  resHeaders?: JsonObject;
  end?: number;
  /** In bytes. */
  size?: number;
  failed?: string;
  canceled?: boolean;
}

const hidden = '[hidden]';
const textTypes =
  /^(?:text\/|application\/(?:json|javascript|xml|x-www-form-urlencoded|graphql|ld\+json|problem\+json)|image\/svg)|\+(?:json|xml)/i;
const longestBody = 24_000;
/** Pairs of a name and a value, as JSON and forms have them. */
const jsonPair = /("((?:[^"\\]|\\.){1,80})"\s*:\s*)("(?:[^"\\]|\\.)*"|[\w.+-]+)/g;
const formPair = /((?:^|&)([\w.[\]%-]{1,80})=)[^&\s]*/g;

export function requestLine(request: LoggedRequest, redact: Redact): string {
  const { id, method, type, size, start, end, url } = request;
  const head = redact(`${method} ${stateOf(request)} ${type}`);
  const parts = [
    head,
    size !== undefined && shownSize(size),
    end !== undefined && `${Math.max(0, Math.round((end - start) * 1000))} ms`,
    cutText(redact(url), 300),
    `[id=${id}]`,
  ];
  return parts.filter(Boolean).join(' ');
}

export function requestDetail(request: LoggedRequest, answer: ResponseBody | undefined, redact: Redact): string {
  const { status, statusText, mime, reqHeaders, resHeaders = {} } = request;
  return [
    requestLine(request, redact),
    ...(statusText ? [redact(`Status: ${status} ${statusText}`)] : []),
    ...(mime ? [redact(`Type: ${mime}`)] : []),
    ...headerLines('Request headers:', reqHeaders, redact),
    ...headerLines('Response headers:', resHeaders, redact),
    ...(answer ? bodyLines(answer, mime, redact) : []),
  ].join('\n');
}

function stateOf({ failed, canceled, status, end }: LoggedRequest): string {
  if (failed) return canceled ? 'canceled' : `failed (${failed})`;
  return String(status ?? (end === undefined ? 'pending' : 'done'));
}

function headerLines(title: string, headers: JsonObject, redact: Redact): string[] {
  const lines = Object.entries(headers).map(([name, value]) => {
    const shown = isSensitiveName(name, 'web') ? hidden : cutText(redact(keptText(String(value))), 300);
    return `  ${redact(name)}: ${shown}`;
  });
  return lines.length > 0 ? [title, ...lines] : [];
}

function bodyLines({ body, base64Encoded }: ResponseBody, mime = '', redact: Redact): string[] {
  if (base64Encoded && !textTypes.test(mime)) return [`Body: binary, ${shownSize(Math.floor(body.length * 0.75))}`];
  const text = base64Encoded ? Buffer.from(body, 'base64').toString() : body;
  // What is cut off here is never shown; a secret that the cut parts lies behind what is.
  const shown = redact(firstChars(text, 2 * longestBody));
  return ['Body:', withoutSecrets(shown)];
}

function withoutSecrets(text: string): string {
  const hide = (whole: string, lead: string, name: string) =>
    isSensitiveName(name, 'web') ? `${lead}${lead.includes(':') ? `"${hidden}"` : hidden}` : whole;
  return maskSecretPatterns(text.replace(jsonPair, hide).replace(formPair, hide));
}

function shownSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1_048_576 ? `${(bytes / 1024).toFixed(1)} kB` : `${(bytes / 1_048_576).toFixed(1)} MB`;
}
