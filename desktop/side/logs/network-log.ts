import type { AgentView } from '../../../common/browser/agent-view.ts';
import { type ToldText, told } from '../../../common/browser/told-text.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { ResponseBody } from '../reading/response-body.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { PageLog } from '../session/side-tab.ts';
import { keptAddress, type LogOptions, longestShown, mostEntries, newest } from './log-text.ts';
import { matchPattern } from './match-pattern.ts';
import { type LoggedRequest, requestDetail, requestLine } from './request-lines.ts';

const recentSeconds = 10;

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
