import { vi } from 'vitest';
import type { Port } from '../../common/desktop/port.ts';
import type { Rectangle, ShellPage, ShellWindow, WindowOptions } from '../platform/shell.ts';

let pages = 0;

/** A window of no screen. The test plays its person, and its page. */
export function playedWindow(options: Partial<WindowOptions> = {}) {
  const heard = {
    load: new Set<(what: 'begun' | 'done') => void>(),
    gone: new Set<(reason: string) => void>(),
    message: new Set<(channel: string, args: unknown[]) => void>(),
    close: new Set<() => void>(),
    change: new Set<(what: 'focus' | 'blur' | 'move' | 'resize' | 'destroyed') => void>(),
  };
  const listen = <Listener>(to: Set<Listener>) =>
    vi.fn((listener: Listener) => {
      to.add(listener);
      return () => void to.delete(listener);
    });
  const sent: { channel: string; args: unknown[]; port?: Port }[] = [];
  const page: ShellPage = {
    id: ++pages,
    load: vi.fn(async () => {}),
    send: (channel, args, port) => void sent.push({ channel, args, port }),
    onMessage: listen(heard.message),
    onLoad: listen(heard.load),
    onGone: listen(heard.gone),
    capture: async () => new Uint8Array(),
    allowCapture: async () => {},
    toggleDeveloperTools() {},
  };
  const state = { shown: false, focused: false, minimized: false, maximized: false, destroyed: false };
  const window = {
    page,
    state,
    normalBounds: options.bounds ?? { x: 0, y: 0, width: 800, height: 600 },
    show: () => void (state.shown = true),
    hide: () => void (state.shown = false),
    focus: () => void (state.focused = true),
    move(place: Rectangle): void {
      window.normalBounds = place;
    },
    minimize: () => void (state.minimized = true),
    maximize: () => void (state.maximized = true),
    restore: () => void (state.minimized = false),
    destroy() {
      Object.assign(state, { destroyed: true, shown: false });
      for (const listener of heard.change) listener('destroyed');
    },
    setTitle() {},
    setBackground() {},
    setButtons: vi.fn(),
    onCloseAsked: listen(heard.close),
    onChange: listen(heard.change),
  } satisfies ShellWindow;
  return {
    window,
    page,
    sent,
    channels: () => sent.map(({ channel }) => channel),
    loads: (what: 'begun' | 'done') => heard.load.forEach((listener) => void listener(what)),
    asksToClose: () => heard.close.forEach((listener) => void listener()),
    crashes: (reason = 'crashed') => heard.gone.forEach((listener) => void listener(reason)),
    says: (channel: string, ...args: unknown[]) => heard.message.forEach((listener) => void listener(channel, args)),
    changes: (what: 'focus' | 'move') => heard.change.forEach((listener) => void listener(what)),
  };
}
