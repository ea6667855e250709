import { join } from 'node:path';

export interface DesktopPaths {
  /** The built app. */
  app: string;
  runtime: string;
  ui: string;
  icon: string;
  /** Of the scripts that the build made for the pages. */
  pageScripts: string;
  desktopApi: string;
  data: string;
  logs: string;
}

export function desktopPaths(app: string, data: string): DesktopPaths {
  const ui = join(app, 'ui');
  const pageScripts = join(app, 'desktop', 'page');
  return {
    app,
    runtime: join(app, 'runtime', 'desktop-runtime.js'),
    ui,
    icon: join(ui, 'icon.png'),
    pageScripts,
    desktopApi: join(pageScripts, 'desktop-api.js'),
    data,
    logs: join(data, 'logs'),
  };
}
