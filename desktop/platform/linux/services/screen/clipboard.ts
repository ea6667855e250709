import type { XEvent } from 'x11';
import type { Desk } from '../../../x11/desk.ts';

/** One request to the screen's server holds little more. */
const pieceLength = 200_000;
const [replace, append] = [0, 2];
const textKinds = ['UTF8_STRING', 'text/plain;charset=utf-8'];

/** Whoever pastes asks this process for the text, as long as nothing else was copied. */
export class X11Clipboard {
  #text = Buffer.alloc(0);
  #window?: number;

  constructor(private readonly desk: Desk) {
    desk.onEvent((event) => {
      if (event.name === 'SelectionRequest') void this.#give(event).catch(() => {});
    });
  }

  async write(text: string): Promise<void> {
    const { desk } = this;
    this.#text = Buffer.from(text);
    this.#window ??= this.#makeWindow();
    const clipboard = await desk.atom('CLIPBOARD');
    desk.do('SetSelectionOwner', this.#window, clipboard, 0);
    const owner = await desk.ask<number>('GetSelectionOwner', clipboard);
    if (owner !== this.#window) throw new Error('The clipboard is not free.');
  }

  #makeWindow(): number {
    const window = this.desk.client.AllocID();
    this.desk.do('CreateWindow', window, this.desk.root, 0, 0, 1, 1, 0, 0, 0, 0, {});
    return window;
  }

  async #give({ time, requestor, selection, target, property }: XEvent): Promise<void> {
    const { desk } = this;
    const [listed, ...kinds] = await Promise.all(['TARGETS', ...textKinds].map((name) => desk.atom(name)));
    const given = property || target;
    const isKnown = target === listed || kinds.includes(target);
    if (target === listed) {
      const list = Buffer.from(Uint32Array.from([listed, ...kinds]).buffer);
      desk.do('ChangeProperty', replace, requestor, given, await desk.atom('ATOM'), 32, list);
    } else if (isKnown) {
      for (let at = 0; at === 0 || at < this.#text.length; at += pieceLength) {
        const piece = this.#text.subarray(at, at + pieceLength);
        desk.do('ChangeProperty', at === 0 ? replace : append, requestor, given, target, 8, piece);
      }
    }
    const answer = {
      name: 'SelectionNotify',
      seq: 0,
      time,
      requestor,
      selection,
      target,
      property: isKnown ? given : 0,
    };
    desk.do('SendEvent', requestor, 0, 0, answer);
  }
}
