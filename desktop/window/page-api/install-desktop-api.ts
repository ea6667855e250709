// Runs in the app's page before its own scripts and gives it `ostrel`, its one way to the desktop process. Whatever
// guards the runtime's port is taken from the browser here and now: a script that replaces it later changes nothing.

import type { DesktopApi, WindowTarget } from '../../../common/desktop/desktop-api.ts';
import type { BubbleState, WorkspaceBrowserApi } from '../../../common/desktop/web-tab-record.ts';
import { asObject } from '../../../common/json.ts';
import type { UpdateState } from '../../../common/records/update-state.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { PageShell } from '../../platform/chromium/page/page-shell.ts';
import type { PageQuestion, PageRemark } from '../channels/page-channels.ts';
import { FeedbackKey, type KeyPress } from '../keys/feedback-key.ts';

const { apply } = Reflect;
const { close } = MessagePort.prototype;

export interface DesktopApiFacts {
  platform: string;
  development: boolean;
  /** What this desktop has. */
  has: { updates: boolean; screens: boolean; websites: boolean };
}

/** The desktop process, which hears only what `page-channels.ts` lists. */
interface Desktop extends Pick<PageShell, 'onMessage'> {
  send(channel: 'ask' | PageRemark, ...args: unknown[]): void;
}

/** Given by the lines before this script. */
declare const facts: DesktopApiFacts;

const titleBarHeight = 48;

export function install(shell: Desktop): void {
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
function watchKeys({ isMac, development, shell }: { isMac: boolean; development: boolean; shell: Desktop }) {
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
    onDownload: (listener) => heard.on('workspace-browser:download', listener),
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

/** Questions to the desktop process, each with its answer. */
function askDesktop(shell: Desktop): (channel: PageQuestion, ...args: unknown[]) => Promise<unknown> {
  const waiting = new Map<unknown, (reply: unknown) => void>();
  let last = 0;
  shell.onMessage((channel, [id, reply]) => {
    if (channel !== 'answer') return;
    waiting.get(id)?.(reply);
    waiting.delete(id);
  });
  return async (channel, ...args) => {
    const id = ++last;
    const reply = await new Promise((resolve) => {
      waiting.set(id, resolve);
      shell.send('ask', id, channel, ...args);
    });
    const { ok, value, error } = asObject(reply);
    if (ok === true) return value;
    const { code, message } = asObject(error);
    throw Object.assign(new Error(String(message || 'The app could not do this.')), { code: code || 'internal' });
  };
}

type Listener = (value: never) => void;

/** What the page's parts want to hear of. One that fails keeps nothing from the others. */
function listeners() {
  const all = new Map<string, Set<Listener>>();
  return {
    on<Value>(channel: string, listener: (value: Value) => void): () => void {
      if (typeof listener !== 'function') return () => {};
      const ofChannel = all.get(channel) ?? new Set();
      all.set(channel, ofChannel.add(listener as Listener));
      return () => void ofChannel.delete(listener as Listener);
    },
    tell(channel: string, value: unknown): void {
      for (const listener of [...(all.get(channel) ?? [])]) {
        try {
          listener(value as never);
        } catch (error) {
          console.error(`[ostrel] ${channel} listener failed`, error);
        }
      }
    },
  };
}

type Done = (port: unknown, error?: unknown) => void;

/**
 * A list of its own: the page's scripts could replace what an array does, and so take a place in it. `next` is always
 * there, or they could give every object one.
 */
interface Request {
  done: Done;
  next: Request | undefined;
}

/** The page's ports to the runtime, one after another. The app's page claims them for itself as it starts. */
class PortRequests {
  readonly #prefix = randomHex(16);
  #generation = 0;
  #claimed = false;
  #first?: Request;
  #last?: Request;
  #timer?: ReturnType<typeof setTimeout>;

  constructor(private readonly shell: Pick<Desktop, 'send'>) {}

  connector(): Pick<DesktopApi, 'connect' | 'claimConnector'> {
    const ask = (done: Done) => this.#enqueue(done);
    return {
      connect: () =>
        new Promise((resolve, reject) => {
          if (this.#claimed) throw new Error('The runtime connection belongs to the app window.');
          ask((port, error) => (port ? resolve(port) : reject(error)));
        }),
      claimConnector: () => {
        if (this.#claimed) throw new Error('The runtime connector was already claimed.');
        this.#claimed = true;
        return ask;
      },
    };
  }

  /** The runtime has ended, and with it the port that the page had. */
  nextGeneration(): void {
    this.#generation++;
  }

  /** What the desktop process answered: a port, or why there is none. */
  settle(reason: unknown, port: MessagePort | undefined): void {
    if (this.#first) {
      const inUse = reason === 'in_use';
      this.#finish(port, inUse ? 'The runtime connection is already open.' : 'The runtime is not running.');
    } else if (port) {
      this.#generation++;
      apply(close, port, []);
    }
  }

  #enqueue(done: Done): void {
    const request: Request = { done, next: undefined };
    if (this.#last) this.#last.next = request;
    else this.#first = request;
    this.#last = request;
    if (this.#first === request) this.#ask();
  }

  #ask(): void {
    this.#timer = setTimeout(() => this.#finish(undefined, 'The runtime is not running.'), minuteMs);
    this.shell.send('runtime:connect', `${this.#prefix}.${this.#generation}`);
  }

  #finish(port: MessagePort | undefined, problem: string): void {
    const request = this.#first;
    clearTimeout(this.#timer);
    this.#first = request?.next;
    if (!this.#first) this.#last = undefined;
    try {
      if (port) request?.done(port);
      else request?.done(undefined, new Error(problem));
    } catch {
      // The caller's own trouble.
    }
    if (this.#first && this.#first === request?.next) this.#ask();
  }
}

function randomHex(bytes: number): string {
  const numbers = crypto.getRandomValues(new Uint8Array(bytes));
  return Array.from(numbers, (number) => number.toString(16).padStart(2, '0')).join('');
}
