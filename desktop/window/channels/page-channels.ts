import type { BrokerState } from '../../../common/desktop/desktop-api.ts';
import type { BubbleState } from '../../../common/desktop/web-tab-record.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isPlainObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { ShellPage } from '../../platform/shell.ts';
import type { FilePicker } from '../files/file-picker.ts';
import { outsideAddress } from '../where-to.ts';
import type { PortHandOver } from './hand-over-port.ts';
import { armedKinds, type MediaArming, type MediaKind } from './media-arming.ts';
import type { WindowChannel } from './window-channel.ts';

/** What the page may ask of the desktop process. */
export interface PageWishes {
  channel: WindowChannel;
  ports: Pick<PortHandOver, 'give'>;
  updates?: { readonly state: unknown; apply(): Promise<unknown>; defer(): unknown };
  arming: Pick<MediaArming, 'arm'>;
  pictures: { window(): Promise<string>; screen(): Promise<string> };
  files: Pick<FilePicker, 'pick' | 'pickFolder' | 'open'>;
  writeClipboard(text: string): Promise<void>;
  openOutside(address: string): Promise<void>;
  window: {
    setTitleBarDim(dim: boolean): void;
    setTitleBarLayout(layout: 'compact' | 'columns'): void;
    setVoiceLive(live: boolean): void;
    toggleDeveloperTools(): void;
  };
  person: { usedPage(): void };
  /** Missing where no website can stand in the window. */
  websites?: Record<'command' | 'capture' | 'history', (sent: unknown) => Promise<unknown>>;
  broker: { state(): Promise<BrokerState>; setUp(): Promise<BrokerState> };
  bubble: { readonly state: BubbleState; handle(gesture: unknown): void; setCall(call: unknown): void };
  /** The page saw the network come back. */
  online(): void;
}

type Answer = (...args: unknown[]) => unknown;

/** What `install-desktop-api.ts` sends from the page. */
export type PageQuestion = keyof ReturnType<typeof questions>;
export type PageRemark = keyof ReturnType<typeof remarks>;

const longestClip = 10_000_000;

/** Serves a page's questions and remarks. Only the desktop API of the app's own page reaches this. */
export function servePage(page: ShellPage, wishes: PageWishes): () => void {
  const answers: Record<string, Answer | undefined> = questions(wishes);
  const hears: Record<string, Answer> = remarks(wishes);
  return page.onMessage((channel, args) => {
    if (channel === 'ask') void answer(page, answers, args);
    else if (Object.hasOwn(hears, channel)) {
      try {
        hears[channel]?.(...args);
      } catch {
        // Nobody waits for an answer.
      }
    }
  });
}

async function answer(page: ShellPage, answers: Record<string, Answer | undefined>, args: unknown[]): Promise<void> {
  const [id, channel, ...rest] = args;
  const name = String(channel);
  const reply = await (async () => {
    if (!Object.hasOwn(answers, name)) throwBadRequest('The app cannot do this.');
    return { ok: true, value: (await answers[name]?.(...rest)) ?? null };
  })().catch((error) => ({ ok: false, error: refusal(error) }));
  page.send('answer', [id, reply]);
}

function refusal(error: unknown): { code: string; message: string } {
  if (error instanceof OstrelError) return { code: error.code, message: error.message };
  const isSystems = isPlainObject(error) && (error.syscall !== undefined || typeof error.errno === 'number');
  const said = error instanceof Error && !isSystems && error.message;
  return { code: 'internal', message: said ? firstChars(said, 300) : 'The app could not do this.' };
}

function questions(wishes: PageWishes) {
  const { updates, arming, pictures, files, websites, broker } = wishes;
  return {
    ...(updates && {
      'update:get': () => updates.state,
      'update:apply': () => updates.apply(),
      'update:defer': () => updates.defer(),
    }),
    ...(websites && {
      'workspace-browser:command': (command) => websites.command(command),
      'workspace-browser:capture': (id) => websites.capture(id),
      'workspace-browser:history': (request) => websites.history(request),
    }),
    'media:arm': (kinds) => arming.arm(readKinds(kinds)),
    'capture:window': () => pictures.window(),
    'capture:screen': () => pictures.screen(),
    'files:pick': (kind) => files.pick(kind),
    'files:pick-folder': (purpose) => files.pickFolder(purpose),
    'files:open': (id, reveal) => files.open(id, reveal === true),
    'clipboard:write': (text) =>
      typeof text === 'string' && text.length <= longestClip
        ? wishes.writeClipboard(text)
        : throwBadRequest('This text cannot be copied.'),
    'shell:open-external': (address) =>
      wishes.openOutside(outsideAddress(address) ?? throwBadRequest('Only web and mail addresses can be opened.')),
    'bubble:state-get': () => wishes.bubble.state,
    'broker:get': () => broker.state(),
    'broker:set-up': () => broker.setUp(),
  } satisfies Record<string, Answer>;
}

function remarks({ channel, ports, window, person, bubble, online }: PageWishes) {
  return {
    'runtime:connect': (lease) => ports.give(lease),
    'update:ready': (ready) => channel.setReady(ready === true),
    'app:prepare-restart-ack': (id, ok) => channel.ack(id, ok),
    'window:title-bar-layout': (layout) => window.setTitleBarLayout(layout === 'compact' ? 'compact' : 'columns'),
    'window:title-bar-dim': (dim) => window.setTitleBarDim(dim === true),
    'window:used': () => person.usedPage(),
    'window:developer-tools': () => window.toggleDeveloperTools(),
    'bubble:call': (call) => bubble.setCall(call),
    'bubble:handle': (gesture) => bubble.handle(gesture),
    'voice:live': (live) => window.setVoiceLive(live === true),
    'app:online': () => online(),
  } satisfies Record<string, Answer>;
}

function readKinds(kinds: unknown): MediaKind[] {
  const isList = Array.isArray(kinds) && kinds.every((kind) => armedKinds.includes(kind));
  return isList ? kinds : throwBadRequest('Only audio and video can be recorded.');
}
