// What draws a tab of each kind, one `lazyView` a line.
import type { FunctionComponent } from 'preact';
import { lazyView } from '../controls/lazy.tsx';
import type { PanelKind, PanelTab } from './tabs/workspace-tab.ts';

/**
 * A view fills a flex column and scrolls by itself. It is made afresh for each tab, and goes when another is shown, which another
 * window may do. Agents write the layout, too: a view that opens does nothing by itself that needs the person's say.
 */
type PaneView<Kind extends PanelKind> = FunctionComponent<{ tab: PanelTab<Kind> }>;

export const paneViews: { [Kind in PanelKind]: PaneView<Kind> } = {
  agent: lazyView(async () => (await import('./browsers/agent-browser-tab.tsx')).AgentBrowserTab),
  file: lazyView(async () => (await import('./contents/file/file-pane.tsx')).FilePane),
  folder: lazyView(async () => (await import('./contents/folder/folder-pane.tsx')).FolderPane),
  media: lazyView(async () => (await import('./contents/media/media-pane.tsx')).MediaTab),
  notes: lazyView(async () => (await import('./contents/notes/notes-pane.tsx')).NotesPane),
  video: lazyView(async () => (await import('./contents/video/video-pane.tsx')).VideoPane),
  page: lazyView(async () => (await import('./contents/page/page-pane.tsx')).PagePane),
  link: lazyView(async () => (await import('./contents/link-pane.tsx')).LinkPane),
  remote: lazyView(async () => (await import('./browsers/website/website-tab.tsx')).WebsiteTab),
  screen: lazyView(async () => (await import('./screen/screen-pane.tsx')).ScreenPane),
  tasks: lazyView(async () => (await import('../tasks/page/tasks-page.tsx')).TasksPane),
};
