import type { Route } from './route.ts';

/** What is open above the route, the topmost first. Panel and area count beside a chat only. */
export interface OpenLayers {
  overlay?: boolean;
  cover?: boolean;
  sheet?: boolean;
  panel?: boolean;
  area?: boolean;
}

type BackStep = { close: keyof OpenLayers } | { go: Route };

/** What one step back closes or where it leads; nothing at the first screen. */
export function backStep(route: Route, { overlay, cover, sheet, panel, area }: OpenLayers): BackStep | undefined {
  if (overlay) return { close: 'overlay' };
  if (cover) return { close: 'cover' };
  if (sheet) return { close: 'sheet' };
  switch (route.view) {
    case 'chat':
    case 'calls':
      if (panel) return { close: 'panel' };
      if (area) return { close: 'area' };
      return { go: { view: route.view === 'chat' ? 'chats' : route.chat ? 'calls' : 'tasks' } };
    case 'team':
      return { go: { view: route.agentId || route.personId || route.addPerson ? 'team' : 'tasks' } };
    case 'tasks':
      return route.task ? { go: { ...route, task: undefined } } : undefined;
    case 'settings':
      return { go: { view: route.section ? 'settings' : 'tasks' } };
    default:
      route.view satisfies 'chats';
      return { go: { view: 'tasks' } };
  }
}
