// Runs beside the app's page in a world of its own, where the browser's tools reach it and the page's scripts don't.
// Passes messages between the desktop process and the page's desktop API.

import { dropBrowserKeys } from './browser-keys.ts';
import { type ButtonsLook, drawButtons, watchHandle } from './window-header.ts';

/** Given by the lines that the desktop process puts before this script. */
declare const tag: string;
declare const tell: (json: string) => void;

export type ToPage =
  | { channel: string; args: unknown[]; port?: number }
  | { port: number; message: unknown }
  | { ended: number }
  | { buttons: ButtonsLook }
  | { screen: boolean };

const { port1: page, port2: pagesEnd } = new MessageChannel();
const ports = new Map<number, MessagePort>();

const say = (message: object) => tell(JSON.stringify(message));

page.onmessage = ({ data: { channel, args } }) => say({ channel, args });
watchHandle((handle) => say({ handle }));
dropBrowserKeys(false);

function hear(message: ToPage): void {
  if ('buttons' in message) drawButtons(message.buttons, (button) => say({ button }));
  else if ('channel' in message) {
    page.postMessage(message, message.port === undefined ? [] : [openPort(message.port)]);
  } else if ('screen' in message) page.postMessage(message);
  else if ('ended' in message) {
    ports.get(message.ended)?.close();
    ports.delete(message.ended);
    page.postMessage(message);
  } else ports.get(message.port)?.postMessage(message.message);
}

function openPort(port: number): MessagePort {
  const { port1, port2 } = new MessageChannel();
  ports.set(port, port1);
  port1.onmessage = ({ data }) => say({ port, message: data });
  return port2;
}

Object.assign(globalThis, {
  hear(messages: ToPage[]) {
    for (const message of messages) hear(message);
  },
});
window.postMessage(tag, location.origin, [pagesEnd]);
