import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { blockId } from '../../../../common/blocks/block.ts';
import { Button } from '../../controls/button.tsx';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { usePageTheme } from '../../controls/markdown/diagram/diagram-view.tsx';
import { sandboxAppUrl } from '../../foundation/addresses.ts';
import { hostedShell, phoneHostPort } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { nativeFrame } from '../../phone/ask-host.ts';
import type { FrameHooks } from './frame-messages.ts';
import { handleFrameMessages } from './frame-messages.ts';
import type { AppBlock, DisplayMode } from './protocol.ts';
import { useAppRecorder } from './use-app-recorder.tsx';

interface MiniAppHostProps extends Omit<FrameHooks, 'record'> {
  block: AppBlock;
  mode: DisplayMode;
  allow: string;
  height?: number;
}

/** One running frame. */
export function MiniAppHost({ block, mode, allow, height, ...hooks }: MiniAppHostProps) {
  const { messageId, index, attrs } = block;
  const { data: source, error, reload } = useLoad(() => sandboxFrameSource(messageId, index), [messageId, index]);
  const frame = useRef<HTMLIFrameElement>(null);
  const host = useRef<ReturnType<typeof handleFrameMessages>>(undefined);
  const loadedSrc = useRef('');
  // Until then the document has neither the page's theme nor its height.
  const [readySrc, setReadySrc] = useState<string>();
  const onReady = () => setReadySrc(source?.src);
  const { record, view: recorder } = useAppRecorder(block, allow);
  const latestHooks = useLatest({ ...hooks, onReady, record });
  const theme = usePageTheme();

  useLayoutEffect(() => {
    host.current = frame.current ? handleFrameMessages(frame.current, block, mode, latestHooks) : undefined;
    return host.current?.stop;
  }, [source, error, attrs.todo]);
  useEffect(() => host.current?.themeChanged(), [theme]);

  if (error) {
    return (
      <p class="resting" role="status">
        {error}
        <Button onClick={reload}>Retry</Button>
      </p>
    );
  }
  if (!source) return <div style={{ height: `${height}px` }} />;
  return (
    <>
      <iframe
        key={source.src}
        ref={frame}
        id={`ot-app-${blockId(messageId, index).replace(/[^\w-]/g, '_')}-${mode}`}
        class={readySrc === source.src ? 'ready' : undefined}
        title={attrs.title ?? 'Mini-app'}
        sandbox="allow-scripts allow-forms"
        allow={allow}
        referrerpolicy="no-referrer"
        src={source.src}
        style={height ? { height: `${height}px` } : undefined}
        onLoad={() => {
          // An app that reloads itself late needs a fresh address.
          if (loadedSrc.current === source.src && Date.now() > source.expiresAt - 5000) {
            setReadySrc(undefined);
            void reload();
          } else setTimeout(onReady, 300);
          loadedSrc.current = source.src;
        }}
      />
      {recorder}
    </>
  );
}

async function sandboxFrameSource(messageId: string, blockIndex: number): Promise<{ src: string; expiresAt: number }> {
  const place = sandboxAppUrl(messageId, blockIndex);
  if (isPcWindow) return { src: place, expiresAt: Infinity };
  if (phoneHostPort) {
    const { html, policy } = await rpc.call('blocks.sandboxDoc', { messageId, blockIndex });
    const key = `${messageId.replace(/[^\w.-]/g, '_')}-${blockIndex}`;
    return { src: await nativeFrame(key, html, policy), expiresAt: Infinity };
  }
  const { url, expiresAt } = await rpc.call('blocks.sandboxUrl', { messageId, blockIndex });
  return { src: hostedShell?.frameUrl(url) ?? new URL(url, new URL(place, location.href)).href, expiresAt };
}
