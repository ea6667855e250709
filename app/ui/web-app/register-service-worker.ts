import type { JsonObject } from '../../../common/json.ts';
import { asObject, asText } from '../../../common/json.ts';
import { addNoticeProvider, noticePriority } from '../controls/notices/notices.ts';
import { hostedShell } from '../foundation/hosts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { notePerson } from '../foundation/person-here.ts';
import { parseRoute } from '../foundation/routes/route.ts';
import { navigate } from '../foundation/routes/router.ts';
import { followReadState } from './read-notices.ts';

/** Null where the page has no worker; it then runs without one, and does not open offline. */
export async function registerServiceWorker(): Promise<ServiceWorkerRegistration | null> {
  const workers = navigator.serviceWorker;
  if (!workers || !isSecureContext) return null;
  try {
    workers.addEventListener('message', ({ data }) => obey(asObject(data)));
    // The iPhone's hosting shell has registered its own.
    const registration = await (hostedShell ? workers.ready : workers.register('/sw.js', { scope: '/' }));
    if (!registration) return null;
    followReadState(registration);
    // The runtime may have come back as a new version, and this tab may stay open for weeks.
    rpc.onOpen(() => registration.update().catch(() => {}));
    return registration;
  } catch (error) {
    console.warn('[pwa] service worker registration failed', error);
    return null;
  }
}

function obey({ type, url, files }: JsonObject): void {
  if (type === 'ot.wake') rpc.wake();
  if (type === 'ot.build' && Array.isArray(files)) noteBuild(files);
  if (type !== 'ot.navigate') return;
  notePerson();
  const { hash } = new URL(asText(url), location.origin);
  if (hash) navigate(parseRoute(hash));
}

/** A page of an earlier build goes on working, but the menus and screens that it has not fetched yet are gone. */
function noteBuild(files: unknown[]): void {
  if (files.includes(document.querySelector('script[type=module]')?.getAttribute('src'))) return;
  addNoticeProvider(() => ({
    id: 'new-build',
    tone: 'info',
    priority: noticePriority.call,
    text: 'Tamsel was updated.',
    actions: [{ label: 'Reload', primary: true, run: () => location.reload() }],
  }));
}
