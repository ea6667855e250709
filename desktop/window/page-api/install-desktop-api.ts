// Runs in the app's page before its own scripts and gives it `ostrel`, its one way to the desktop process. Whatever
// guards the runtime's port is taken from the browser here and now: a script that replaces it later changes nothing.

import type { DesktopApi, WindowTarget } from '../../../common/desktop/desktop-api.ts';
import type { BubbleState, WorkspaceBrowserApi } from '../../../common/desktop/web-tab-record.ts';
import type { UpdateState } from '../../../common/records/update-state.ts';
import type { PageShell } from '../../platform/chromium/page/page-shell.ts';
import { FeedbackKey, type KeyPress } from '../keys/feedback-key.ts';
import { askDesktop } from './ask-desktop.ts';
import { listeners } from './listeners.ts';
import { PortRequests } from './port-requests.ts';

export interface DesktopApiFacts {
  platform: string;
  development: boolean;
  /** What this desktop has. */
  has: { updates: boolean; screens: boolean; websites: boolean };
}

/** Given by the lines before this script. */
declare const facts: DesktopApiFacts;

const titleBarHeight = 48;

export function install(shell: PageShell): void {
  const { platform, development, has } = facts;
  const heard = listeners();
  const ask = askDesktop(shell);
  const ports = new PortRequests(shell);
  const savers = new Set<() => unknown>();
  const feedbackKey = watchKeys({ isMac: platform === 'darwin', development, shell });

  shell.onMessage((channel, args, port) => {
    if (channel === 'runtime:port') ports.settle(args[0], port);
    else if (channel === 'app:prepare-restart') void prepareRestart(args[0]);
    else heard.tell(channel, args[0]);
  });
  heard.on('runtime:status', ({ state }: { state?: unknown }) => {
    if (state === 'restarting' || state === 'stopped') ports.nextGeneration();
  });
  addEventListener('online', () => shell.send('app:online'));

  async function prepareRestart(id: unknown): Promise<void> {
    const results = await Promise.allSettled([...savers].map(async (save) => save()));
    const ok = results.every(({ status }) => status === 'fulfilled');
    shell.send('app:prepare-restart-ack', id, ok);
  }

  const desktopApi: DesktopApi = {
    ...ports.connector(),
    platform,
    development,
    titleBarHeight,
    setTitleBarLayout: (layout) => shell.send('window:title-bar-layout', layout === 'compact' ? 'compact' : 'columns'),
    setTitleBarDim: (dim) => shell.send('window:title-bar-dim', dim === true),
    onFeedbackKey: feedbackKey,
    onRuntime: (listener) => heard.on('runtime:status', listener),
    ...(has.updates && {
      updates: {
        state: () => ask('update:get') as Promise<Omit<UpdateState, 'ok'>>,
        apply: () => ask('update:apply'),
        defer: () => ask('update:defer'),
        setReady: (ready: boolean) => shell.send('update:ready', ready === true),
      },
      onUpdate: (listener: (state: Omit<UpdateState, 'ok'>) => void) => heard.on('update:state', listener),
    }),
    onPrepareRestart(save) {
      if (typeof save === 'function') savers.add(save);
      return () => void savers.delete(save);
    },
    armMedia: (kinds) => ask('media:arm', kinds),
    capture: {
      window: () => ask('capture:window') as Promise<string>,
      ...(has.screens && { screen: () => ask('capture:screen') as Promise<string> }),
    },
    files: {
      pick: (kind) => ask('files:pick', kind) as ReturnType<NonNullable<NonNullable<DesktopApi['files']>['pick']>>,
      pickFolder: (purpose) => ask('files:pick-folder', purpose) as Promise<never>,
      openPath: (id, reveal) => ask('files:open', id, reveal === true),
    },
    clipboard: { writeText: (text) => ask('clipboard:write', text) },
    openExternal: (address) => ask('shell:open-external', address),
    onWindowUse: (listener) => heard.on('window:use', listener),
    windowUsed: () => shell.send('window:used'),
    onNavigate: (listener) => heard.on('app:navigate', (target) => listener(target as WindowTarget)),
    ...(has.websites && { workspaceBrowser: workspaceBrowser(ask, heard) }),
    voiceLive: (live) => shell.send('voice:live', live === true),
    bubbleState: () => ask('bubble:state-get') as Promise<BubbleState>,
    onBubbleState: (listener) => heard.on('bubble:state', listener),
    bubbleHandle: (gesture) => shell.send('bubble:handle', gesture),
    bubbleCall: (call) =>
      shell.send('bubble:call', call && { conversationId: String(call.conversationId), title: String(call.title) }),
    onEndCall: (listener) =>
      heard.on('bubble:end-call', (chat: unknown) => void (typeof chat === 'string' && listener(chat))),
    broker: {
      state: () => ask('broker:get') as ReturnType<NonNullable<DesktopApi['broker']>['state']>,
      setUp: () => ask('broker:set-up') as ReturnType<NonNullable<DesktopApi['broker']>['setUp']>,
      onState: (listener) => heard.on('broker:state', listener),
    },
  };
  for (const member of Object.values(desktopApi)) if (typeof member === 'object') Object.freeze(member);
  Object.defineProperty(globalThis, 'ostrel', { value: Object.freeze(desktopApi), enumerable: true });
}

type Phase = 'down' | 'up';

/** Sees each key before the page does. Gives the way to hear of the feedback key. */
function watchKeys({ isMac, development, shell }: { isMac: boolean; development: boolean; shell: PageShell }) {
  const heard = new Set<(phase: Phase) => void>();
  const tell = (phase: unknown) => {
    if (phase === 'down' || phase === 'up') for (const listener of [...heard]) listener(phase);
  };
  const feedbackKey = new FeedbackKey(isMac);

  function look(event: KeyboardEvent): void {
    const phase = feedbackKey.step(event as KeyPress);
    const isTools =
      development &&
      event.type === 'keydown' &&
      (event.key === 'F12' || (event.ctrlKey && event.shiftKey && event.code === 'KeyI'));
    if (!phase && !isTools) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (isTools) shell.send('window:developer-tools');
    tell(phase);
  }

  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, look, true);
  addEventListener('blur', () => tell(feedbackKey.release()));
  // From a browser tab in the window.
  shell.onMessage((channel, [phase]) => channel === 'feedback:key' && tell(phase));
  return (listener: (phase: Phase) => void): (() => void) => {
    if (typeof listener === 'function') heard.add(listener);
    return () => void heard.delete(listener);
  };
}

/** The page's way to the websites in its window. */
function workspaceBrowser(
  ask: ReturnType<typeof askDesktop>,
  heard: ReturnType<typeof listeners>,
): WorkspaceBrowserApi {
  heard.on('workspace-browser:press', pressAgain);
  return Object.freeze({
    command: (command) => ask('workspace-browser:command', command),
    capture: (id) => ask('workspace-browser:capture', id),
    history: (request) => ask('workspace-browser:history', request),
    onChanged: (listener) => heard.on('workspace-browser:changed', listener),
    onKey: (listener) => heard.on('workspace-browser:key', listener),
  } as WorkspaceBrowserApi);
}

/** One of the page's own shortcuts, which was pressed in a website. */
function pressAgain(keys: KeyboardEventInit): void {
  const target = document.activeElement ?? document.body;
  for (const type of ['keydown', 'keyup']) {
    target.dispatchEvent(new KeyboardEvent(type, { ...keys, bubbles: true, cancelable: true }));
  }
}
