import { windows, worker } from './scope.ts';

/** Set by the build. Without the required files the app does not start; the further ones are its other screens. */
declare const pageBuild: { tag: string; required: string[]; further: string[] };

const { tag, required, further } = pageBuild;
const cacheName = `ostrel-shell-${tag}`;
const entryPage = '/index.html';
const patienceMs = 3000;
const untouched = ['/rpc', '/ws', '/files/', '/api/', '/pair', '/sandbox/'];

export async function fillCache(): Promise<void> {
  const cache = await caches.open(cacheName);
  await cache.addAll([...required, entryPage]);
  const extras = ['/manifest.webmanifest', '/icon.png', '/icon.svg', ...further];
  await Promise.allSettled(extras.map((path) => cache.add(path)));
}

/** The open pages are told which scripts are this build's, so that one of an earlier build knows it. */
export async function takeOver(): Promise<void> {
  await Promise.all((await caches.keys()).filter((name) => name !== cacheName).map((name) => caches.delete(name)));
  await worker.clients.claim();
  for (const page of await windows()) page.postMessage({ type: 'ot.build', files: required });
}

/** Nothing for a request that is left to the network. */
export function answerFor(event: FetchEvent): Promise<Response> | undefined {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== worker.location.origin) return undefined;
  if (untouched.some((path) => pathname.startsWith(path))) return undefined;
  if (request.mode === 'navigate') return openPage(request);
  if (!/\.(m?js|css|png|svg|woff2|webmanifest)$/.test(pathname)) return undefined;
  // A file that is named by its content never changes.
  return cachedFile(event, !/-[A-Z\d]{8}\.\w+$/.test(pathname));
}

/** The cached entry page is the one installed with this cache, whose scripts are all there: no later page replaces it. */
async function openPage(request: Request): Promise<Response> {
  const asked = fetch(request).catch(() => undefined);
  const cached = await caches.match(entryPage, { cacheName });
  const fresh = await (cached ? Promise.race([asked, patience()]) : asked);
  if (fresh && fresh.status < 500) return fresh;
  return cached ?? fresh ?? new Response('Offline', { status: 503 });
}

/** On a train the network may take a request and never answer. */
function patience(): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, patienceMs));
}

async function cachedFile(event: FetchEvent, refresh: boolean): Promise<Response> {
  const cached = await caches.match(event.request, { cacheName, ignoreVary: true });
  if (!cached) return fetchAndKeep(event);
  if (refresh) event.waitUntil(fetchAndKeep(event).catch(() => {}));
  return cached;
}

async function fetchAndKeep(event: FetchEvent): Promise<Response> {
  const response = await fetch(event.request);
  if (response.ok && response.type === 'basic') event.waitUntil(keep(event.request, response.clone()).catch(() => {}));
  return response;
}

/** A worker that has been replaced does not bring its deleted cache back. */
async function keep(request: Request, response: Response): Promise<void> {
  if (await caches.has(cacheName)) await (await caches.open(cacheName)).put(request, response);
}
