// Runs in the app's page before the page's own scripts. It alone knows the word with which the relay hands over its port.

type Listener = (channel: string, args: unknown[], port?: MessagePort) => void;

/** What the desktop API gets of the desktop process. */
export interface PageShell {
  send(channel: string, ...args: unknown[]): void;
  onMessage(listener: Listener): void;
}

// Taken before the page's scripts run, which could replace them to get hold of a port.
const { apply, getOwnPropertyDescriptor } = Reflect;
const { postMessage, start } = MessagePort.prototype;
const { addEventListener, dispatchEvent, removeEventListener } = EventTarget.prototype;
const CloseEvent = Event;
const { stopImmediatePropagation } = Event.prototype;
const readData = getOwnPropertyDescriptor(MessageEvent.prototype, 'data')?.get as () => unknown;
const readPorts = getOwnPropertyDescriptor(MessageEvent.prototype, 'ports')?.get as () => readonly MessagePort[];

interface FromRelay {
  channel: string;
  args: unknown[];
  /** The number of the port that comes along. */
  port?: number;
  ended?: number;
  /** Whether the page may record it from now on. */
  screen?: boolean;
}

export function connect(tag: string): PageShell {
  const listeners: Listener[] = [];
  let relay: MessagePort | undefined;
  let early: object[] | undefined = [];

  const allowScreen = guardScreen();
  const given: Record<number, MessagePort> = Object.create(null);

  function hear(event: Event): void {
    const { channel, args, port: number, ended, screen } = apply(readData, event, []) as FromRelay;
    if (screen !== undefined) {
      allowScreen(screen);
      return;
    }
    if (ended !== undefined) {
      end(ended);
      return;
    }
    const port = apply(readPorts, event, [])[0];
    if (port && number !== undefined) given[number] = port;
    for (let at = 0; at < listeners.length; at++) listeners[at]?.(channel, args, port);
  }

  /** Chromium alone does not tell a port that its other end was closed. */
  function end(number: number): void {
    const port = given[number];
    delete given[number];
    if (port) apply(dispatchEvent, port, [new CloseEvent('close')]);
  }

  function take(event: Event): void {
    if (apply(readData, event, []) !== tag) return;
    apply(stopImmediatePropagation, event, []);
    apply(removeEventListener, window, ['message', take, true]);
    relay = apply(readPorts, event, [])[0];
    if (!relay) return;
    apply(addEventListener, relay, ['message', hear]);
    apply(start, relay, []);
    for (let at = 0; early && at < early.length; at++) apply(postMessage, relay, [early[at]]);
    early = undefined;
  }

  apply(addEventListener, window, ['message', take, true]);
  return {
    send(channel, ...args) {
      const message = { channel, args };
      if (relay) apply(postMessage, relay, [message]);
      else if (early) early[early.length] = message;
    },
    onMessage: (listener) => void (listeners[listeners.length] = listener),
  };
}

/**
 * The browser has no permission for screens that could be given and taken: it would show one to whatever in the page
 * asks. Frames of other origins get none in any case. Gives what opens and shuts the way.
 */
function guardScreen(): (allowed: boolean) => void {
  // A page at an insecure address has no devices.
  if (!('MediaDevices' in globalThis)) return () => {};
  let isAllowed = false;
  const devices = MediaDevices.prototype;
  const open = devices.getDisplayMedia;
  devices.getDisplayMedia = async function getDisplayMedia(this: MediaDevices, wanted) {
    if (!isAllowed) throw new DOMException('Permission denied', 'NotAllowedError');
    return Reflect.apply(open, this, [wanted]);
  };
  return (allowed) => void (isAllowed = allowed);
}
