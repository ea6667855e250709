import { Refusal } from '../refusal.ts';
import type { Hand } from './hand.ts';

export type NoHand = Omit<{ [Member in keyof Hand]: Hand[Member] }, 'desk'>;

const refuse = () =>
  Promise.reject(
    new Refusal(
      'unavailable',
      "On a Wayland desktop programs don't get the mouse and keyboard of others. Element actions (computer.act) still work.",
    ),
  );

/** Programs on Wayland get no event at all from an input that X11 plays, and X11 hears nothing of the person there. */
export const noHand: NoHand = {
  stops: 0,
  presence: () => ({ idleUnknown: true }),
  cursor: refuse,
  release: async () => {},
  close: async () => {},
  click: refuse,
  move: refuse,
  scroll: refuse,
  path: refuse,
  type: refuse,
  key: refuse,
};
