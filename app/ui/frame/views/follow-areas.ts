import { effect, untracked } from '@preact/signals';
import { together } from '../../controls/listen.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { openLastChat } from '../../data/chats/last-chat.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { offeredAreas } from '../../foundation/page-signals.ts';
import { navigate, route } from '../../foundation/routes/router.ts';
import { areaOf, isOffered, lazyAreas } from './areas.ts';

const prefetchAfterMs = 3000;

export function followAreas(): () => void {
  return together(effect(listOfferedAreas), effect(leaveClosedArea), effect(prefetchAreas));
}

function listOfferedAreas(): void {
  offeredAreas.value = Object.entries(lazyAreas).flatMap(([name, area]) => (area.offered() ? name : []));
}

/** A task or a call has a chat, which can stand in for it. */
function leaveClosedArea(): void {
  if (!storeLoaded.value || isOffered(areaOf(route.value))) return;
  untracked(() => {
    if (currentChatId.value) navigate({ view: 'chat', id: currentChatId.value }, { replace: true });
    else openLastChat({ replace: true });
  });
}

/** An area then opens at once, also while the runtime is away. Whoever saves data fetches it when it is opened. */
function prefetchAreas(): (() => void) | undefined {
  const { connection } = navigator as Navigator & { connection?: { saveData: boolean } };
  if (!storeLoaded.value || connection?.saveData) return undefined;
  const timer = setTimeout(() => {
    for (const area of Object.values(lazyAreas)) if (area.offered()) area.code.get();
  }, prefetchAfterMs);
  return () => clearTimeout(timer);
}
