import { computed, signal } from '@preact/signals';
import { takeTokenFromAddress } from '../link/token.ts';
import { parseRoute, type Route, routeHash } from './route.ts';

export const route = signal<Route>({ view: 'chats' });

/** The chat that the chat view shows. */
export const activeChatId = computed(() => (route.value.view === 'chat' ? route.value.id : null));

export function startRouter(): void {
  takeTokenFromAddress();
  route.value = parseRoute(location.hash);
  addEventListener('hashchange', () => {
    // An address that brings nothing but a token leaves the person where they were.
    if (takeTokenFromAddress() && !location.hash) navigate(route.value, { replace: true });
    else route.value = parseRoute(location.hash);
  });
}

export function navigate(to: Route, { replace = false } = {}): void {
  const hash = routeHash(to);
  if (replace) history.replaceState(null, '', hash);
  else if (hash !== location.hash) history.pushState(null, '', hash);
  route.value = to;
}

export const goTo = {
  chat: (id: string) => navigate({ view: 'chat', id }),
};

/** One step back; false when there is none. */
export function goBack(): boolean {
  if (route.value.view !== 'chat') return false;
  navigate({ view: 'chats' });
  return true;
}
