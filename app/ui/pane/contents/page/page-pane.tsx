import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { usePageTheme } from '../../../controls/markdown/diagram/diagram-view.tsx';
import { sandboxPageUrl } from '../../../foundation/addresses.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { usePaneSpace } from '../../pane-space.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { PaneNote } from '../pane-content.tsx';
import { customPages } from './custom-pages.ts';
import { servePage } from './serve-page.ts';
import './page-pane.css';

/** A small tool or overview that an agent made. An edit of its file loads it anew. */
export function PagePane({ tab: { name } }: { tab: PanelTab<'page'> }) {
  const page = customPages.use().find((one) => one.name === name);
  if (!isPcWindow) return <PaneNote icon="app-window" text="This page opens in the app's window on your PC." />;
  if (!customPages.loaded.value) return null;
  if (!page) return <PaneNote icon="app-window" text="This page is gone: no file for it in the pages folder." />;
  return <PageFrame key={`${name}:${page.updatedAt}`} name={name} />;
}

function PageFrame({ name }: { name: string }) {
  const space = usePaneSpace();
  const frame = useRef<HTMLIFrameElement>(null);
  const host = useRef<ReturnType<typeof servePage>>(undefined);
  const [frozen, setFrozen] = useState('');
  const theme = usePageTheme();

  useLayoutEffect(() => {
    host.current = frame.current ? servePage(frame.current, { name, space, onFreeze: setFrozen }) : undefined;
    return host.current?.stop;
  }, []);
  useEffect(() => host.current?.themeChanged(), [theme]);

  if (frozen) return <PaneNote icon="app-window" text={frozen} />;
  return (
    <iframe
      ref={frame}
      class="custom-page"
      title={name}
      sandbox="allow-scripts allow-forms"
      referrerpolicy="no-referrer"
      src={sandboxPageUrl(name)}
    />
  );
}
