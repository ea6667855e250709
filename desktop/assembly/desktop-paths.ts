import { join } from 'node:path';

export interface DesktopPaths {
  /** The built app. */
  app: string;
  runtime: string;
  ui: string;
  icon: string;
  bridge: string;
  data: string;
  logs: string;
}

export function desktopPaths(app: string, data: string): DesktopPaths {
  const ui = join(app, 'ui');
  return {
    app,
    runtime: join(app, 'runtime', 'desktop-runtime.js'),
    ui,
    icon: join(ui, 'icon.png'),
    bridge: join(app, 'desktop', 'page', 'bridge.js'),
    data,
    logs: join(data, 'logs'),
  };
}
