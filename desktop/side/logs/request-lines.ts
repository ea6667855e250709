import type { AgentView, PagePath } from '../../../common/browser/agent-view.ts';
import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import type { JsonObject } from '../../../common/json.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { isSensitiveName } from '../../../common/redaction/sensitive-names.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import type { ResponseBody } from '../reading/response-body.ts';
import { keptText } from './log-text.ts';

export interface LoggedRequest {
  id: string;
  /** It is this page, or one that asked for it. */
  page: PagePath;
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
  /** What asked for it. */
  frameId?: string;
  /** Nobody may hear of its end. */
  isLeft?: boolean;
}

const hidden = told`[hidden]`;
const textTypes =
  /^(?:text\/|application\/(?:json|javascript|xml|x-www-form-urlencoded|graphql|ld\+json|problem\+json)|image\/svg)|\+(?:json|xml)/i;
const longestBody = 24_000;
/** Pairs of a name and a value, as JSON and forms have them. */
const jsonPair = /("((?:[^"\\]|\\.){1,80})"\s*:\s*)("(?:[^"\\]|\\.)*"|[\w.+-]+)/g;
const formPair = /((?:^|&)([\w.[\]%-]{1,80})=)[^&\s]*/g;

type Tell = (text: string) => ToldText;

export function requestLine(request: LoggedRequest, view: AgentView): ToldText {
  return lineOf(request, tellOf(request, view));
}

export function requestDetail(request: LoggedRequest, answer: ResponseBody | undefined, view: AgentView): ToldText {
  const { status = '', statusText, mime, reqHeaders, resHeaders = {} } = request;
  const tell = tellOf(request, view);
  return toldLines([
    lineOf(request, tell),
    statusText && tell(`Status: ${status} ${statusText}`),
    mime && tell(`Type: ${mime}`),
    ...headerLines(told`Request headers:`, reqHeaders, tell),
    ...headerLines(told`Response headers:`, resHeaders, tell),
    ...(answer ? bodyLines(answer, mime, tell) : []),
  ]);
}

function tellOf({ page }: LoggedRequest, view: AgentView): Tell {
  return (text) => view.text(text, page, 'redactLog');
}

function lineOf(request: LoggedRequest, tell: Tell): ToldText {
  const { id, method, type, size, start, end, url } = request;
  const facts = [
    size !== undefined && shownSize(size),
    end !== undefined && `${Math.max(0, Math.round((end - start) * 1000))} ms`,
  ];
  const line = (head: string, address: string) =>
    [head, ...facts, cutText(address, 300), `[id=${id}]`].filter(Boolean).join(' ');
  return retold(line, tell(`${method} ${stateOf(request)} ${type}`), tell(url));
}

function stateOf({ failed, canceled, status, end }: LoggedRequest): string {
  if (failed) return canceled ? 'canceled' : `failed (${failed})`;
  return String(status ?? (end === undefined ? 'pending' : 'done'));
}

function headerLines(title: ToldText, headers: JsonObject, tell: Tell): ToldText[] {
  const lines = Object.entries(headers).map(([name, value]) => {
    if (isSensitiveName(name, 'web')) return told`  ${tell(name)}: ${hidden}`;
    return told`  ${tell(name)}: ${retold((shown) => cutText(shown, 300), tell(keptText(String(value))))}`;
  });
  return lines.length > 0 ? [title, ...lines] : [];
}

function bodyLines({ body, base64Encoded }: ResponseBody, mime = '', tell: Tell): ToldText[] {
  if (base64Encoded && !textTypes.test(mime)) {
    return [retold(() => `Body: binary, ${shownSize(Math.floor(body.length * 0.75))}`)];
  }
  const text = base64Encoded ? Buffer.from(body, 'base64').toString() : body;
  // What is cut off here is never shown; a secret that the cut parts lies behind what is.
  return [told`Body:`, retold(withoutSecrets, tell(firstChars(text, 2 * longestBody)))];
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
