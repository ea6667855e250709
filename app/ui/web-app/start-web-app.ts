import { effect } from '@preact/signals';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { linkedPicture } from '../controls/avatars/avatar.tsx';
import { addNoticeProvider, noticePriority } from '../controls/notices/notices.ts';
import { chatsById } from '../data/chats/chat-store.ts';
import { overDeviceLink } from '../data/files/stored-file-url.ts';
import { liveDataShown } from '../data/load/store-state.ts';
import { keepOfflineSnapshot } from '../data/offline/keep-offline-snapshot.ts';
import { restoreOffline } from '../data/offline/restore-offline.ts';
import { hostedShell, phoneHostPort } from '../foundation/hosts.ts';
import { pageVisible } from '../foundation/layout.ts';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { isPersonHere, notePerson } from '../foundation/person-here.ts';
import { parseRoute } from '../foundation/routes/route.ts';
import { navigate } from '../foundation/routes/router.ts';
import { watchPersonMarker } from './person-marker.ts';

/** What the page needs only in a browser or on a phone, and can wait until the first screen's script runs. */
export function startWebApp(): void {
  // The phone's app first looks for its replica.
  if (!phoneHostPort) {
    void restoreOffline();
    keepOfflineSnapshot();
  }
  void registerServiceWorker();
  watchPersonMarker();
  if (overDeviceLink) {
    fetchCode(
      () => import('../data/files/linked-picture.tsx'),
      ({ LinkedPicture }) => (linkedPicture.value = LinkedPicture),
    );
  }
}

/** Null where the page has no worker; it then runs without one, and does not open offline. */
async function registerServiceWorker(): Promise<ServiceWorkerRegistration | null> {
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

/** Takes the system's notices away once the person has seen what they tell. */
function followReadState(registration: ServiceWorkerRegistration): void {
  const tidy = () => {
    const isHere = isPersonHere();
    if (liveDataShown.value && pageVisible.value) closeReadNotices(registration, isHere).catch(() => {});
    else postBadge(registration);
  };
  effect(tidy);
  navigator.serviceWorker.addEventListener('controllerchange', tidy);
  rpc.on('conversation.upserted', ({ unread }) => unread === 0 && tidy());
}

/** The open app shows a call by itself, to whoever is there. */
async function closeReadNotices(registration: ServiceWorkerRegistration, isHere: boolean): Promise<void> {
  for (const notice of await registration.getNotifications()) {
    const chat = notice.tag.startsWith('chat:') ? chatsById.peek(notice.tag.slice('chat:'.length)) : undefined;
    if (chat?.unread === 0 || (isHere && notice.tag.startsWith('call:'))) notice.close();
  }
  postBadge(registration);
}

/** Asks the worker to count the app's badge again. */
function postBadge(registration: ServiceWorkerRegistration): void {
  registration.active?.postMessage({ type: 'ot.badge' });
}
