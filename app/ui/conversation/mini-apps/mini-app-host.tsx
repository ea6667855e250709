import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { type BlockOf, blockId } from '../../../../common/blocks/block.ts';
import { clamp } from '../../../../common/clamp.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { usePageTheme } from '../../controls/markdown/diagram/diagram-view.tsx';
import { sandboxAppUrl } from '../../foundation/addresses.ts';
import { hostedShell, phoneHostPort } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { nativeFrame } from '../../phone/ask-host.ts';
import { RecordChooser } from '../blocks/asks/record-chooser.tsx';
import { type FrameHooks, handleFrameMessages } from './frame-messages.ts';
import { type AppBlock, type DisplayMode, toolError, toolResult } from './protocol.ts';

/** Of a recording that an app asks for. */
const [usualSeconds, mostSeconds] = [120, 600];
const mostScriptChars = 12_000;
const mostBytes = 100 * mebibyte;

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

interface AskedRecording {
  block: BlockOf<'record'>;
  answer(result: JsonObject): void;
}

/** Lets a mini-app ask for a recording: the person makes it in a dialog of the page, and the app gets the stored file. */
function useAppRecorder(
  { messageId, index }: AppBlock,
  allow: string,
): { record(args: JsonObject): Promise<JsonObject>; view: ComponentChildren } {
  const asked = useRef<AskedRecording>(undefined);
  const [shown, setShown] = useState<AskedRecording>();
  const [busy, run] = useBusyAction();
  useEffect(() => () => asked.current?.answer(toolError('Recording closed.')), []);

  async function record(args: JsonObject): Promise<JsonObject> {
    const block = wantedRecording(args, allow);
    if (typeof block === 'string') return toolError(block);
    if (asked.current) return toolError('A recording is already open.');
    return new Promise((resolve) => {
      const answer = (result: JsonObject) => {
        asked.current = undefined;
        setShown(undefined);
        resolve(result);
      };
      asked.current = { block, answer };
      setShown(asked.current);
    });
  }

  async function submit({ file }: JsonObject): Promise<boolean> {
    // The dialog was closed during the upload: the recording stays, for the next time that the app asks.
    if (asked.current !== shown) return false;
    const stored = await run(
      () => rpc.call('blocks.file', { messageId, blockIndex: index, fileId: asText(file) }),
      'The recording could not be handed over',
    );
    if (!stored) return false;
    const { id, name, mime, size } = stored.file;
    shown?.answer(toolResult({ fileId: id, name, mime, size }));
    return true;
  }

  const view = shown && (
    <Dialog
      open
      title="Record for mini-app"
      width={600}
      onClose={() => busy || shown.answer(toolError('Recording cancelled.'))}
    >
      <RecordChooser
        block={shown.block}
        draftKey={`app-record:${blockId(messageId, index)}`}
        maxBytes={mostBytes}
        busy={busy}
        submit={submit}
      />
    </Dialog>
  );
  return { record, view };
}

/** What the app asks for, or why it does not get it. */
function wantedRecording(args: JsonObject, allow: string): BlockOf<'record'> | string {
  const { mode = 'audio', maxSeconds = usualSeconds, script } = args;
  if (mode !== 'audio' && mode !== 'video') return 'Choose audio or video.';
  const allowed = allow.split(';').map((name) => name.trim());
  const needed = mode === 'video' ? ['microphone', 'camera'] : ['microphone'];
  if (!needed.every((name) => allowed.includes(name))) {
    return 'Allow this mini-app to use the microphone or camera first.';
  }
  if (typeof maxSeconds !== 'number' || !Number.isFinite(maxSeconds) || maxSeconds <= 0) {
    return 'Choose a positive recording duration.';
  }
  return {
    type: 'record',
    mode,
    maxSeconds: clamp(maxSeconds, 0, mostSeconds),
    script: asText(script).slice(0, mostScriptChars),
  };
}
