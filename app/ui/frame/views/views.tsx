import { Awaiting } from '../../controls/lazy.tsx';
import { chatListView, chatsArea } from '../../conversation/chats-area.tsx';
import { settingUp } from '../../data/settings.ts';
import type { Route } from '../../foundation/routes/route.ts';
import { areaOf, areaTitles, isOffered, lazyAreas } from './areas.ts';
import type { Area, PhoneView, View } from './view.ts';

export function sidebarView(route: Route): View {
  return areaFor(route).sidebar?.(route) ?? chatListView;
}

export function mainView(route: Route): View {
  return areaFor(route).main(route);
}

export function phoneView(route: Route): PhoneView {
  return areaFor(route).phone(route);
}

export function viewTitle(route: Route): string {
  const area = isOffered(areaOf(route)) ? areaOf(route) : 'chats';
  return area === 'tasks' && settingUp() ? 'Set up' : areaTitles[area];
}

function areaFor(route: Route): Area {
  const name = areaOf(route);
  if (name === 'chats' || !isOffered(name)) return chatsArea;
  const { code } = lazyAreas[name];
  const loaded = code.get();
  if (loaded) return loaded.area;
  const awaiting = () => ({ key: 'awaiting', body: <Awaiting code={code} /> });
  const sidebar = () => ({ key: 'awaiting', body: null, header: () => ({ title: areaTitles[name] }) });
  return { sidebar, main: awaiting, phone: awaiting };
}
