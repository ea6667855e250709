import { computed, signal } from '@preact/signals';
import type { ModelUse } from '../../../../common/models/model-uses.ts';
import { takeTokenFromAddress } from '../link/page-key.ts';
import { showAddress } from './page-history.ts';
import { parseRoute, type Route, routeHash } from './route.ts';

export const route = signal<Route>({ view: 'chats' });

/** The chat on screen, by itself or beside the list of calls. */
export const activeChatId = computed(() => {
  const shown = route.value;
  return shown.view === 'chat' ? shown.id : shown.view === 'calls' ? (shown.chat ?? null) : null;
});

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
  showAddress(routeHash(to), replace);
  route.value = to;
}

export const goTo = {
  chat: (id: string) => navigate({ view: 'chat', id }),
  calls: () => navigate({ view: 'calls' }),
  agent: (agentId: string) => navigate({ view: 'team', agentId }),
  split: (agentId: string, splitId: string) => navigate({ view: 'team', agentId, splitId }),
  work: (agentId: string) => navigate({ view: 'team', agentId, work: true }),
  prompt: (agentId: string) => navigate({ view: 'team', agentId, prompt: true }),
  person: (personId: string) => navigate({ view: 'team', personId }),
  addPerson: () => navigate({ view: 'team', addPerson: true }),
  /** A row that can be led to takes `useSoughtRow`. */
  settings: (section?: string, row?: ModelUse) => navigate({ view: 'settings', section, row }),
  tasks: (owner?: string) => navigate({ view: 'tasks', owner }),
};
