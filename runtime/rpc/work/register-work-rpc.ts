import { workMethods } from '../../../common/methods/work.ts';
import { callerDeviceName } from '../callers/who-calls.ts';
import { registrar } from '../registrar.ts';

export const registerWorkRpc = registrar(workMethods, {
  'work.state': { agent: 'open', script: true, run: (_, { services }) => services.workStop.current() },
  'work.stop': {
    agent: 'open',
    script: true,
    run: (_, context) => context.services.workStop.stop(callerDeviceName(context)),
  },
  'work.resume': {
    agent: 'person',
    lasts: false,
    run: (_, context) => context.services.workStop.resume(callerDeviceName(context)),
  },
});
