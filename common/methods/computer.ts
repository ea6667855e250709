import { is } from '../fields/is.ts';
import type { ComputerState, ScreenPicture } from '../records/computer-state.ts';
import { reading, repeatable } from './method.ts';

/** The person's view of an agent at this PC's screen, mouse and keys. */
export const computerMethods = {
  'computer.preview': reading<ScreenPicture>().takesOnly('A fresh picture of a screen.', {
    deviceId: is.id.orNull(),
    display: is.integer(0, 16).orNull(),
    forAgents: is.boolean.maybe().about('As agents may see it: what is closed to them is black.'),
  }),
  'computer.activity': reading<ComputerState>().takes('Whether an agent uses this computer now, and which.'),
  'computer.stop': repeatable<ComputerState>().takes('Stops agents that use this computer, until it is resumed.'),
  'computer.resume': repeatable<ComputerState>().takes('Lets agents use this computer again.'),
};
