import type { WorkState } from '../records/work-state.ts';
import { method } from './method.ts';

export const workMethods = {
  'work.state': method<WorkState>().takes('Whether all agent work on this PC is stopped.'),
  'work.stop': method<WorkState>().takes('Stops all agent work on this PC at once.'),
  'work.resume': method<WorkState>().takes('Lets agent work start again after a stop.'),
};
