import type { AgentView, PagePath } from '../../../common/browser/agent-view.ts';
import { retold, type ToldText, told, toldLines } from '../../../common/browser/told-text.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { isSensitiveName } from '../../../common/redaction/sensitive-names.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import type { ResponseBody } from '../reading/response-body.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { PageLog } from '../session/side-tab.ts';
import { keptAddress, keptText, type LogOptions, longestShown, mostEntries, newest } from './log-text.ts';
import { matchPattern } from './match-pattern.ts';

const recentSeconds = 10;
const hidden = told`[hidden]`;
const textTypes =
  /^(?:text\/|application\/(?:json|javascript|xml|x-www-form-urlencoded|graphql|ld\+json|problem\+json)|image\/svg)|\+(?:json|xml)/i;
const longestBody = 24_000;
/** Pairs of a name and a value, as JSON and forms have them. */
const jsonPair = /("((?:[^"\\]|\\.){1,80})"\s*:\s*)("(?:[^"\\]|\\.)*"|[\w.+-]+)/g;
const formPair = /((?:^|&)([\w.[\]%-]{1,80})=)[^&\s]*/g;

/** What the pages of a tab ask of the network. */
export class NetworkLog implements PageLog {
  readonly #requests = new Map<string, LoggedRequest>();

  constructor(
    cdp: DevtoolsSession,
    private readonly now: () => number = Date.now,
  ) {
    cdp.onAll('Network.requestWillBeSent', (event, session) => this.#sent(event, session));
    cdp.onAll('Network.responseReceived', ({ requestId, response }) => this.#update(requestId, answerOf(response)));
    cdp.onAll('Network.loadingFinished', ({ requestId, timestamp, encodedDataLength }) =>
      this.#update(requestId, { end: asNumber(timestamp), size: asNumber(encodedDataLength) }),
    );
    cdp.onAll('Network.loadingFailed', ({ requestId, timestamp, blockedReason, errorText, canceled }) => {
      const failed = blockedReason ? `blocked: ${blockedReason}` : asText(errorText) || 'failed';
      this.#update(requestId, { end: asNumber(timestamp), failed, canceled: canceled === true });
    });
    // A frame of another site goes on in a process of its own, which may be through before it is listened to.
    cdp.onAll('Page.frameDetached', ({ frameId }) => {
      for (const request of this.#requests.values()) if (request.frameId === frameId) request.isLeft = true;
    });
  }

  /** The page waits for so many answers; those asked for long before `at`, in the browser's seconds, count no more. */
  inflight(at?: number): number {
    return [...this.#requests.values()].filter(
      ({ type, start, end, isLeft }) =>
        end === undefined &&
        !isLeft &&
        type !== 'eventsource' &&
        type !== 'websocket' &&
        (at === undefined || start >= at - recentSeconds),
    ).length;
  }

  /** When something last began or ended, in the browser's seconds. */
  latest(): number {
    return Math.max(0, ...[...this.#requests.values()].map(({ start, end }) => end ?? start));
  }

  /** Whether the agent may know of the request. */
  has(id: string, view: AgentView): boolean {
    const request = this.#requests.get(id);
    return request !== undefined && view.isOpen(request.page);
  }

  mime(id: string): string | undefined {
    return this.#requests.get(id)?.mime;
  }

  text({ pattern, errorsOnly, limit }: LogOptions, view: AgentView): ToldText {
    const all = [...this.#requests.values()].filter(({ page }) => view.isOpen(page));
    const matches = matchPattern(
      all.map(({ url, page }) => view.text(url, page, 'redactLog')),
      pattern,
    );
    const isError = ({ failed, canceled, status = 0 }: LoggedRequest) => (failed && !canceled) || status >= 400;
    const found = all.filter((request, index) => matches[index] && (!errorsOnly || isError(request)));
    if (found.length > 0) {
      const lines = found.map((request) => requestLine(request, view));
      return newest(lines, limit, 'requests');
    }
    return pattern || errorsOnly
      ? told`No requests match.`
      : told`No requests since the driver started watching this tab.`;
  }

  /** All that is known of one; nothing for a request that is not listed. */
  detail(id: string, body: ResponseBody | undefined, view: AgentView): ToldText | undefined {
    const request = this.has(id, view) ? this.#requests.get(id) : undefined;
    return request && longestShown(requestDetail(request, body, view));
  }

  #sent(event: JsonObject, session: DevtoolsSession): void {
    const { requestId, request, redirectResponse, timestamp, wallTime, type } = event;
    const id = asText(requestId);
    const start = asNumber(timestamp) ?? 0;
    const before = this.#requests.get(id);
    this.#requests.delete(id);
    if (before && redirectResponse !== undefined) {
      const step = `${id}~${before.start}`;
      this.#requests.set(step, { ...before, ...answerOf(redirectResponse), id: step, end: start });
    }
    const { method, url, headers } = asObject(request);
    this.#requests.set(id, {
      id,
      page: session.pathOfRequest(event),
      method: asText(method) || 'GET',
      url: keptAddress(asText(url)),
      type: asText(type).toLowerCase() || 'other',
      start,
      wall: (asNumber(wallTime) ?? this.now() / 1000) * 1000,
      reqHeaders: asObject(headers),
      frameId: asText(event.frameId),
    });
    keepNewest(this.#requests, mostEntries);
  }

  #update(id: unknown, more: Partial<LoggedRequest>): void {
    const request = this.#requests.get(asText(id));
    if (request) Object.assign(request, more);
  }
}

function answerOf(response: unknown): Partial<LoggedRequest> {
  const { status, statusText, mimeType, headers } = asObject(response);
  return {
    status: asNumber(status),
    statusText: cutText(asText(statusText), 200),
    mime: asText(mimeType),
    resHeaders: asObject(headers),
  };
}

interface LoggedRequest {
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

type Tell = (text: string) => ToldText;

function requestLine(request: LoggedRequest, view: AgentView): ToldText {
  return lineOf(request, tellOf(request, view));
}

function requestDetail(request: LoggedRequest, answer: ResponseBody | undefined, view: AgentView): ToldText {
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
