import { workMethods } from '../../../common/methods/work.ts';
import { isWindow } from '../../../common/rpc.ts';
import { stopOtherCompanies } from '../../companies/stop-other-companies.ts';
import { callerDeviceName } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const stopWork: Handler<'work.stop'> = async (_, context) => {
  const { services, scope } = context;
  const stopping = services.workStop.stop(callerDeviceName(context));
  // The desktop process stops the others itself, also where this runtime does not answer.
  if (!isWindow(scope) || (scope.kind === 'owner' && scope.main)) return stopping;
  const { alsoStopped = [], unreached = [] } = await stopOtherCompanies(services);
  const state = await stopping;
  const all = [...(state.unreached ?? []), ...unreached];
  return { ...state, ...(alsoStopped.length > 0 && { alsoStopped }), ...(all.length > 0 && { unreached: all }) };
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
