import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { rpc } from '../link/rpc.ts';
import { hostedShell } from '../platform.ts';
import { parseRoute } from '../routes/route.ts';
import { navigate } from '../routes/router.ts';

/** Null where the page has no worker; it then runs without one, and does not open offline. */
export async function registerServiceWorker(): Promise<ServiceWorkerRegistration | null> {
  const workers = navigator.serviceWorker;
  if (!workers || !isSecureContext) return null;
  try {
    workers.addEventListener('message', ({ data }) => obey(asObject(data)));
    // The iPhone's hosting shell has registered its own.
    const registration = await (hostedShell ? workers.ready : workers.register('/sw.js', { scope: '/' }));
    workers.addEventListener('controllerchange', () => postBadge(registration));
    postBadge(registration);
    // The runtime may have come back as a new version, and this tab may stay open for weeks.
    rpc.onOpen(() => registration?.update().catch(() => {}));
    return registration;
  } catch (error) {
    console.warn('[pwa] service worker registration failed', error);
    return null;
  }
}

/** Asks the worker to count the app's badge again. */
export function postBadge(registration: ServiceWorkerRegistration | undefined): void {
  registration?.active?.postMessage({ type: 'ot.badge' });
}

function obey({ type, url }: JsonObject): void {
  if (type === 'ot.wake') rpc.wake();
  if (type !== 'ot.navigate') return;
  const { hash } = new URL(asText(url), location.origin);
  if (hash) navigate(parseRoute(hash));
}
