// Runs in the app's page before the page's own scripts. It alone knows the word with which the relay hands over its port.

type Listener = (channel: string, args: unknown[], port?: MessagePort) => void;

/** What the bridge gets of the desktop process. */
export interface PageShell {
  send(channel: string, ...args: unknown[]): void;
  onMessage(listener: Listener): void;
}

export function connect(tag: string): PageShell {
  const listeners: Listener[] = [];
  const relay = new Promise<MessagePort>((resolve) => {
    const take = (event: MessageEvent) => {
      if (event.data !== tag) return;
      event.stopImmediatePropagation();
      removeEventListener('message', take, true);
      const [port] = event.ports;
      if (port) resolve(port);
    };
    addEventListener('message', take, true);
  });
  void relay.then((port) => {
    port.onmessage = ({ data: { channel, args }, ports }) => {
      for (const listener of listeners) listener(channel, args, ports[0]);
    };
  });
  return {
    send: (channel, ...args) => void relay.then((port) => port.postMessage({ channel, args })),
    onMessage: (listener) => void listeners.push(listener),
  };
}
