import type { Desk } from './desk.ts';

/** What a program that drags and one that takes say to each other, by the protocol that all desktops share. */
const words = ['XdndEnter', 'XdndPosition', 'XdndLeave', 'XdndDrop', 'XdndStatus', 'XdndFinished'] as const;
type Word = (typeof words)[number];

const version = 5;

/**
 * Programs look for a place to drop things only among the desktop's own windows, so they find `frame`. This stands
 * between them and the browser's window in it: each side takes the frame for its partner.
 */
export async function passDrops(
  desk: Desk,
  frame: number,
  viewAt: (x: number, y: number) => number,
  onDrop: (view: number) => void,
): Promise<() => void> {
  const atoms = new Map(await Promise.all(words.map(async (word) => [await desk.atom(word), word] as const)));
  await desk.setProperty(frame, 'XdndAware', 'ATOM', [version]);
  let source = 0;
  let target = 0;
  let enter: number[] = [];

  async function send(to: number, word: Word, [, ...rest]: number[]): Promise<void> {
    if (to) desk.do('SendClientMessage', to, to, await desk.atom(word), 32, [frame, ...rest], 0);
  }

  async function position(data: number[]): Promise<void> {
    const [, , place = 0] = data;
    const now = viewAt(place >>> 16, place & 0xffff);
    if (now !== target) {
      await send(target, 'XdndLeave', [0, 0, 0, 0, 0]);
      target = now;
      await send(target, 'XdndEnter', enter);
    }
    if (target) await send(target, 'XdndPosition', data);
    else await send(source, 'XdndStatus', [0, 0, 0, 0, 0]);
  }

  async function hear(word: Word, data: number[]): Promise<void> {
    if (word === 'XdndEnter') {
      enter = data;
      [source = 0] = data;
      target = 0;
      // More than three kinds stand in a list beside the message.
      await desk.setProperty(frame, 'XdndTypeList', 'ATOM', await desk.property(source, 'XdndTypeList'));
    } else if (word === 'XdndPosition') await position(data);
    else if (word === 'XdndDrop' || word === 'XdndLeave') await send(target, word, data);
    else await send(source, word, data);
    if (word === 'XdndDrop' && target) onDrop(target);
  }

  let last = Promise.resolve();
  return desk.onEvent(({ name, wid, message_type: type = 0, data }) => {
    const word = name === 'ClientMessage' && wid === frame && atoms.get(type);
    if (word) last = last.then(() => hear(word, data)).catch(() => {});
  });
}
