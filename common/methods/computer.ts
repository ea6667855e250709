import { is } from '../fields/is.ts';
import type { ComputerState, ScreenPicture } from '../records/computer-state.ts';
import { method } from './method.ts';

/** The person's view of an agent at this PC's screen, mouse and keys. */
export const computerMethods = {
  'computer.preview': method<ScreenPicture>().takesOnly('A fresh picture of a screen.', {
    deviceId: is.id.orNull(),
    display: is.integer(0, 16).orNull(),
    forAgents: is.boolean.maybe().about('As agents may see it: what is closed to them is black.'),
  }),
  'computer.activity': method<ComputerState>().takes('Whether an agent uses this computer now, and which.'),
  'computer.stop': method<ComputerState>().takes('Stops agents that use this computer, until it is resumed.'),
  'computer.resume': method<ComputerState>().takes('Lets agents use this computer again.'),
};
