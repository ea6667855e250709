import { workMethods } from '../../../common/methods/work.ts';
import { isWindow } from '../../../common/rpc.ts';
import { stopOtherCompanies } from '../../../machine/companies/stop-other-companies.ts';
import { callerDeviceName } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const stopWork: Handler<'work.stop'> = async (_, context) => {
  const { services, scope } = context;
  const stopping = services.workStop.stop(callerDeviceName(context));
  // The desktop process stops the others itself, also where this runtime does not answer.
  if (!isWindow(scope) || (scope.kind === 'owner' && scope.main)) return stopping;
  const { stopped: alsoStopped, goOn } = await stopOtherCompanies(services.host.app);
  return { ...(await stopping), ...(alsoStopped.length > 0 && { alsoStopped }), ...(goOn.length > 0 && { goOn }) };
};

export const registerWorkRpc = registrar(workMethods, {
  'work.state': { agent: 'open', script: true, run: (_, { services }) => services.workStop.current() },
  'work.stop': {
    agent: 'open',
    script: true,
    run: stopWork,
  },
  'work.resume': {
    agent: 'person',
    lasts: false,
    run: (_, context) => context.services.workStop.resume(callerDeviceName(context)),
  },
});
