import { chatsArea } from '../conversation/chats-area.tsx';
import type { Route } from '../foundation/routes/route.ts';
import type { Area } from '../frame/views/view.ts';
import { callsHeader } from './page/calls-header.tsx';
import { CallsPage } from './page/calls-page.tsx';

const body = <CallsPage />;

/** A call's chat stands beside the list, or over it on a phone. */
export const area: Area = {
  sidebar: () => ({ key: 'calls', body, header: callsHeader }),
  main: (route) => chatsArea.main(chatRoute(route)),
  phone: (route) =>
    route.view === 'calls' && !route.chat
      ? { key: 'calls', body, header: () => ({ ...callsHeader(), title: undefined }) }
      : chatsArea.phone(chatRoute(route)),
};

function chatRoute(route: Route): Route {
  return route.view === 'calls' && route.chat ? { view: 'chat', id: route.chat } : { view: 'chats' };
}
