import { computerMethods } from '../../../common/methods/computer.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { refuseShownSecrets } from '../../computer/tools/typed-secrets.ts';
import { callerDeviceName } from '../callers/caller-device-name.ts';
import { registrar } from '../registrar.ts';

export const registerComputerRpc = registrar(computerMethods, {
  'computer.preview': {
    agent: 'computer',
    secure: true,
    async run({ deviceId, display }, { services, scope, signal }) {
      const forAgent = isAgentOrScript(scope);
      if (forAgent) {
        services.computer.activity.guard();
        await refuseShownSecrets({ services, signal });
      }
      return services.computer.preview({
        deviceId: deviceId ?? undefined,
        display: display ?? undefined,
        forAgent,
      });
    },
  },
  'computer.activity': { agent: 'open', run: (_, { services }) => services.computer.activity.current() },
  'computer.stop': {
    agent: 'open',
    run: (_, context) => context.services.computer.activity.stop(callerDeviceName(context)),
  },
  'computer.resume': { agent: 'person', run: (_, { services }) => services.computer.activity.resume() },
});
