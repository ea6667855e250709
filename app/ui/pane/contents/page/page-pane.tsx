import './page-pane.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { asObject, asText, type JsonObject } from '../../../../../common/json.ts';
import { listen, together } from '../../../controls/listen.ts';
import { usePageTheme } from '../../../controls/markdown/diagram/diagram-view.tsx';
import { openAskedLink } from '../../../conversation/mini-apps/ask-link.ts';
import { guardTyping } from '../../../conversation/mini-apps/guard-typing.ts';
import { greeting, hostContextOf } from '../../../conversation/mini-apps/host-context.ts';
import {
  type FrameRequest,
  readFrameRequest,
  toolError,
  toolResult,
} from '../../../conversation/mini-apps/protocol.ts';
import { chatList } from '../../../data/chats/chat-store.ts';
import { openLink, sandboxPageUrl } from '../../../foundation/addresses.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { readLocalJson, writeLocal } from '../../../foundation/storage/local-store.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { openLinkedWebsite } from '../../tabs/open-website.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { websitePc } from '../../websites/websites-here.ts';
import { PaneNote } from '../pane-content.tsx';
import { customPages } from './custom-pages.ts';

/** The browser's storage also holds what the person has not sent. */
const longestState = 100_000;
const topicsPerCall = 64;
const mostTopics = 256;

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

/** The window's side of a page that an agent made. It reaches the app with the rights of a script. */
function servePage(
  frame: HTMLIFrameElement,
  { name, space, onFreeze }: { name: string; space: string; onFreeze(note: string): void },
) {
  const stateKey = `ot.pageState.${name}` as const;
  const heard = new Map<string, () => void>();
  const post = (message: JsonObject) => frame.contentWindow?.postMessage({ jsonrpc: '2.0', ...message }, '*');

  async function receive(data: unknown): Promise<void> {
    const request = readFrameRequest(data);
    if (!request) return;
    const result = await answer(request).catch((error) => toolError(errorText(error)));
    if (request.id !== undefined) post({ id: request.id, result });
  }

  async function answer({ id, method, params }: FrameRequest): Promise<JsonObject> {
    if (method === 'ui/initialize') return greeting(frame, 'fullscreen');
    if (method === 'ui/request-display-mode') return { mode: 'fullscreen' };
    if (method === 'tools/call') return runTool(params.name, asObject(params.arguments));
    if (method === 'ui/open-link')
      return (await openAskedLink(asText(params.url).trim(), open)) ? {} : { isError: true };
    return id === undefined ? {} : toolError(`${method} is not available in a page.`);
  }

  async function runTool(tool: unknown, args: JsonObject): Promise<JsonObject> {
    switch (tool) {
      case 'ot_rpc':
        return toolResult({ result: await rpc.callForPage(asText(args.method), args.params ?? undefined) });
      case 'ot_listen':
        await hear(asText(args.event));
        return toolResult({ ok: true });
      case 'ot_state_get':
        return toolResult({ state: readLocalJson(stateKey) });
      case 'ot_state_set': {
        const state = JSON.stringify(args.state ?? null);
        if (state.length > longestState) return toolError('The state of a page may have 100,000 characters.');
        writeLocal(stateKey, state);
        return toolResult({ ok: true });
      }
      default:
        return toolError(`${asText(tool)} belongs to mini-tools in a chat.`);
    }
  }

  async function hear(event: string): Promise<void> {
    if (heard.has(event)) return;
    heard.set(
      event,
      rpc.onForPage(event, (params) => post({ method: `event/${event}`, params })),
    );
    if (heard.size === 1) await follow();
  }

  function open(url: string): void {
    if (websitePc.peek() && /^https?:/i.test(url)) openLinkedWebsite(url, space);
    else openLink(url);
  }

  return {
    stop: together(
      guardTyping(frame, () => onFreeze('Paused – this page kept taking the keyboard')),
      listen(window, 'message', ({ source, data }) => source === frame.contentWindow && receive(data)),
      rpc.onOpen(() => heard.size > 0 && follow()),
      () => {
        for (const stop of heard.values()) stop();
      },
    ),
    themeChanged: () =>
      post({ method: 'ui/notifications/host-context-changed', params: hostContextOf(frame, 'fullscreen') }),
  };
}

/** Whatever a script may hear; the runtime leaves out the rest. */
async function follow(): Promise<void> {
  const topics = ['chats', 'tasks', ...chatList.peek().map(({ id }) => `chat:${id}`)].slice(0, mostTopics);
  for (let at = 0; at < topics.length; at += topicsPerCall)
    await rpc.callForPage('events.subscribe', { topics: topics.slice(at, at + topicsPerCall) });
}
