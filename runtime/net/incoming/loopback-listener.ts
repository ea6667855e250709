import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { OstrelError } from '../../../common/errors.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { oauthErrorCode } from '../outgoing/http-json.ts';
import { boundedServer } from './bounded-server.ts';
import { openOnFirstFree } from './listen.ts';

/** What the person's browser brought back from a sign-in page. */
export interface ConsentAnswer {
  code: string;
  /** Proves that whoever exchanges the code is who asked for it. */
  verifier: string;
  redirectUri: string;
}

interface ListenerOptions {
  /** Tried in this order; 0 is any free port. */
  ports: readonly number[];
  path?: string;
  /** A failure that it gives for the answer's parameters ends the sign-in. */
  verify?(query: URLSearchParams): Error | undefined;
}

export interface LoopbackListener {
  port: number;
  redirectUri: string;
  /** The address of the sign-in page. */
  address(base: string, params: Record<string, string | undefined>): string;
  answer: Promise<ConsentAnswer>;
  /** Ends the sign-in, as cancelled unless a failure is given. */
  close(failure?: Error): void;
}

const waitMs = 5 * minuteMs;
const pageStyle =
  '<meta name="viewport" content="width=device-width"><style>html { color-scheme: light dark; font: 1.125rem/1.5 system-ui, sans-serif } body { display: grid; place-content: center; min-height: 90vh; margin: 0 1.5rem; text-align: center }</style>';
const failedPage = 'Sign-in failed – go back to Tamsel.';

/** Waits on this PC for the one answer of a sign-in that the person goes through in their browser. */
export async function startLoopbackListener(options: ListenerOptions): Promise<LoopbackListener> {
  const { path = '/callback', verify } = options;
  const state = randomBytes(16).toString('base64url');
  const { verifier, challenge } = pkcePair();
  const server = await listenOnFirst(options.ports);
  const { port } = server.address() as AddressInfo;
  const redirectUri = `http://127.0.0.1:${port}${path}`;

  let hasEnded = false;
  let settle: { resolve(answer: ConsentAnswer): void; reject(failure: Error): void };
  const answer = new Promise<ConsentAnswer>((resolve, reject) => (settle = { resolve, reject }));
  answer.catch(() => {});

  function end(outcome: ConsentAnswer | Error): void {
    if (hasEnded) return;
    hasEnded = true;
    unrefTimers.clear(timer);
    server.close();
    if (outcome instanceof Error) settle.reject(outcome);
    else settle.resolve(outcome);
  }

  function close(failure: Error = cancelled()): void {
    end(failure);
    server.closeAllConnections();
  }

  /** What the browser shows, and what the request means for the sign-in. */
  function read({
    method,
    headers,
    url,
  }: IncomingMessage): [status: number, text: string, outcome?: ConsentAnswer | Error] {
    if (hasEnded) return [410, 'This sign-in has ended – you can close this tab.'];
    const address = tryParseUrl(url ?? '', redirectUri);
    if (method !== 'GET' || headers.host !== `127.0.0.1:${port}` || !address) return [400, 'Not here.'];
    const query = address.searchParams;
    const isAnswer = ['state', 'code', 'error'].some((name) => query.has(name));
    if (address.pathname !== (path || '/') || !isAnswer) return [404, 'Not here.'];
    if (query.get('state') !== state) {
      return [400, 'This is not the sign-in that is open – you can close this tab.'];
    }
    const refusal = verify?.(query);
    if (refusal) return [400, failedPage, refusal];
    const code = query.get('code');
    if (query.has('error') || !code) return [200, failedPage, providerFailure(query.get('error'))];
    return [200, "You're signed in – you can close this tab.", { code, verifier, redirectUri }];
  }

  const timer = unrefTimers.set(
    () => close(new OstrelError('timeout', 'The sign-in took longer than 5 minutes. Try again.')),
    waitMs,
  );
  server.on('request', (request: IncomingMessage, response: ServerResponse) => {
    const [status, text, outcome] = read(request);
    showPage(response, status, text);
    if (!outcome) return;
    response.on('close', () => server.closeAllConnections());
    end(outcome);
  });

  const own = { redirect_uri: redirectUri, state, code_challenge: challenge, code_challenge_method: 'S256' };
  return {
    port,
    redirectUri,
    answer,
    close,
    address(base, params) {
      const url = new URL(base);
      for (const [name, value] of Object.entries({ ...params, ...own })) {
        if (value !== undefined) url.searchParams.set(name, value);
      }
      return url.href;
    },
  };
}

function pkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

async function listenOnFirst(ports: readonly number[]): Promise<Server> {
  const open = async (port: number) => {
    const server = boundedServer().on('error', () => {});
    await once(server.listen(port, '127.0.0.1'), 'listening');
    return server;
  };
  return openOnFirstFree(ports, open).catch(() => {
    throw new OstrelError('unavailable', 'Tamsel could not open the sign-in listener on this PC.');
  });
}

function showPage(response: ServerResponse, status: number, text: string): void {
  const page = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Tamsel</title>${pageStyle}<p>${text}</p></html>`;
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    connection: 'close',
  };
  response.writeHead(status, headers).end(page);
}

function providerFailure(error: string | null): OstrelError {
  if (error === 'access_denied') return cancelled();
  const code = oauthErrorCode({ error });
  return new OstrelError('unavailable', `The app did not finish the sign-in${code ? ` (${code})` : ''}.`);
}

function cancelled(): OstrelError {
  return new OstrelError('cancelled', 'The sign-in was cancelled.');
}
