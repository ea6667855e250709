import { effect } from '@preact/signals';
import { chatsById } from '../data/chats/chat-store.ts';
import { liveDataShown } from '../data/load/store-state.ts';
import { pageVisible } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { isPersonHere } from '../foundation/person-here.ts';

/** Takes the system's notices away once the person has seen what they tell. */
export function followReadState(registration: ServiceWorkerRegistration): void {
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
