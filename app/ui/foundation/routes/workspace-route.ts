import type { Route } from './route.ts';
import { navigate, route } from './router.ts';

let workspaceRoute: Route = { view: 'tasks' };

export function rememberWorkspace(): () => void {
  return route.subscribe((shown) => {
    if (shown.view !== 'settings') workspaceRoute = shown;
  });
}

/** Leaves the settings for where the person was before. */
export function backToWorkspace(): void {
  navigate(workspaceRoute);
}
