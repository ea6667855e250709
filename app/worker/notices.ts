import { asNumber, asText, isPlainObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import { windows, worker } from './scope.ts';

/** What a shown notice carries. */
interface NoticeData {
  url: string;
  id?: string;
  /** How many things it stands for, and their ids. */
  count?: number;
  ids?: string[];
  /** Tells a notice that closes itself from a newer one with its tag. */
  stamp?: number;
}

let queue: Promise<unknown> = Promise.resolve();
let lastStamp = 0;

export async function takePush(text: string): Promise<void> {
  const parsed = tryParseJson(text);
  const push = isPlainObject(parsed) ? parsed : { body: text };
  const waking = windows().then((all) => all.map((page) => page.postMessage({ type: 'ot.wake' })));
  await Promise.all([waking, asText(push.clear) ? inTurn(() => closeTagged(asText(push.clear))) : showPush(push)]);
}

export function closeNotice(notice: Notification): Promise<unknown> {
  return inTurn(() => notice.close());
}

export function recountBadge(): Promise<unknown> {
  return inTurn(() => {});
}

/** Never leads away from the app. */
export async function openNotice(notice: Notification): Promise<void> {
  const home = new URL('/', worker.location.origin);
  const given = new URL(dataOf(notice).url ?? '/', home);
  const url = given.hash || given.origin !== home.origin ? home.href + given.hash : given.href;
  const [page] = await windows();
  if (!page) {
    await worker.clients.openWindow(url);
    return;
  }
  page.postMessage({ type: 'ot.navigate', url });
  await page.focus();
}

async function showPush(push: JsonObject): Promise<unknown> {
  const tag = asText(push.tag);
  const closeAfterMs = asNumber(push.closeAfterMs) ?? 0;
  if (!tag || closeAfterMs <= 0) return inTurn(() => show(push));
  const stamp = (lastStamp = Math.max(Date.now(), lastStamp + 1));
  await inTurn(() => show(push, stamp));
  await new Promise((resolve) => setTimeout(resolve, closeAfterMs));
  return inTurn(() => closeTagged(tag, stamp));
}

async function show(push: JsonObject, stamp?: number): Promise<void> {
  const [tag, id] = [asText(push.tag), asText(push.id)];
  const shown = tag ? await worker.registration.getNotifications({ tag }) : [];
  const ids = new Set(shown.map(dataOf).flatMap((data) => [...(data.ids ?? []), ...(data.id ? [data.id] : [])]));
  if (ids.has(id)) return;
  if (id) ids.add(id);
  const ofChat = tag.startsWith('chat:');
  const count = ofChat && !push.ring ? countOf(shown) + 1 : 1;
  const data: NoticeData = {
    url: asText(push.url) || '/',
    ...(id && { id }),
    ...(count !== 1 && { count }),
    ...(stamp && { stamp }),
    ...(ofChat && ids.size > 1 && { ids: [...ids] }),
  };
  for (const notice of shown) notice.close();
  const silent = push.silent === true;
  await worker.registration.showNotification(asText(push.title) || 'Tamsel', {
    body: asText(push.body),
    icon: '/icon.png',
    badge: '/badge.png',
    silent,
    data,
    ...(tag && { tag, renotify: true }),
    ...(push.ring === true && !silent && { requireInteraction: true, vibrate: [400, 200, 400, 200, 400] }),
  });
}

async function closeTagged(tag: string, stamp?: number): Promise<void> {
  for (const notice of await worker.registration.getNotifications({ tag })) {
    if (stamp === undefined || dataOf(notice).stamp === stamp) notice.close();
  }
}

/** One step after the other, so that a burst of pushes cannot interleave; the badge is counted after each. */
function inTurn(step: () => unknown): Promise<unknown> {
  queue = queue
    .then(step)
    .catch((error) => console.warn('[pwa] a notice failed', error))
    .then(setBadge)
    .catch((error) => console.warn('[pwa] app badge update failed', error));
  return queue;
}

/** A badge of 0 is none. */
async function setBadge(): Promise<void> {
  await navigator.setAppBadge?.(countOf(await worker.registration.getNotifications()));
}

function countOf(notices: readonly Notification[]): number {
  return notices.reduce((sum, notice) => sum + (dataOf(notice).count ?? 1), 0);
}

function dataOf(notice: Notification): Partial<NoticeData> {
  return notice.data ?? {};
}
