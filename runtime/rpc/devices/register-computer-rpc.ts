import { computerMethods } from '../../../common/methods/computer.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { callerDeviceName } from '../callers/caller-device-name.ts';
import { registrar } from '../registrar.ts';

export const registerComputerRpc = registrar(computerMethods, {
  'computer.preview': {
    agent: 'computer',
    secure: true,
    run: ({ deviceId, display }, { services, scope }) =>
      services.computer.preview({
        deviceId: deviceId ?? undefined,
        display: display ?? undefined,
        forAgent: isAgentOrScript(scope),
      }),
  },
  'computer.activity': { agent: 'open', run: (_, { services }) => services.computer.activity.current() },
  'computer.stop': {
    agent: 'open',
    run: (_, context) => context.services.computer.activity.stop(callerDeviceName(context)),
  },
  'computer.resume': { agent: 'person', run: (_, { services }) => services.computer.activity.resume() },
});
