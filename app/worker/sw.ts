// The web app's service worker: it opens the app without a network, and shows what the PC pushes.
import { closeNotice, openNotice, recountBadge, takePush } from './notices.ts';
import { worker } from './scope.ts';
import { answerFor, fillCache, takeOver } from './shell-cache.ts';

worker.addEventListener('install', (event) => event.waitUntil(fillCache().then(() => worker.skipWaiting())));
worker.addEventListener('activate', (event) => event.waitUntil(takeOver()));

worker.addEventListener('fetch', (event) => {
  const answer = answerFor(event);
  if (answer) event.respondWith(answer);
});

worker.addEventListener('push', (event) => event.waitUntil(takePush(event.data?.text() ?? '')));
worker.addEventListener('notificationclick', (event) => {
  event.waitUntil(Promise.all([closeNotice(event.notification), openNotice(event.notification)]));
});
worker.addEventListener('notificationclose', (event) => event.waitUntil(recountBadge()));
worker.addEventListener('message', (event) => {
  if (event.data?.type === 'ot.badge') event.waitUntil(recountBadge());
});
