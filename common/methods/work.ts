import type { WorkState } from '../records/work-state.ts';
import { method, reading, repeatable } from './method.ts';

export const workMethods = {
  'work.state': reading<WorkState>().takes('Whether all agent work is stopped.'),
  'work.stop': method<WorkState>().takes(
    "Stops all agent work on the person's PCs at once. unreached: PCs that stop once they are back.",
  ),
  'work.resume': repeatable<WorkState>().takes('Lets agent work start again after a stop.'),
};
