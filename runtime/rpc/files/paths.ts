import { callingAgentId, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { allowNetHost } from '../../media/opening/net-hosts.ts';
import { pathHere } from '../../media/paths/path-here.ts';
import { allowWritten } from '../../security/writing-needs.ts';
import { agentsText } from '../../sync/far/paths/agents-text.ts';
import { pathHereOrThere } from '../../sync/far/paths/ask-pc.ts';
import type { Handler } from '../registrar.ts';

export const readPath: Handler<'files.readPath'> = (params, context) => pathHereOrThere('read', params, context);

export const writePath: Handler<'files.writePath'> = (params, context) => {
  const { services, scope } = context;
  // An agent was asked for it before its call came here.
  if (isOwnWindowOrDevice(scope) && services.pcs.isThisPc(params.device))
    allowWritten(services, pathHere(services, params.path), params.text);
  const isHere = services.pcs.isThisPc(params.device);
  const isAgentsHere = callingAgentId(scope) && isHere;
  const text = isAgentsHere ? agentsText(services, pathHere(services, params.path), params.text) : params.text;
  const write = async () => pathHereOrThere('write', { ...params, text }, context);
  return isHere ? services.knowledge.whileWriting(params.path, write) : write();
};

export const listPath: Handler<'files.listPath'> = (params, context) => pathHereOrThere('list', params, context);

export const uploadPath: Handler<'files.uploadPath'> = (params, context) => pathHereOrThere('store', params, context);

export const allowHost: Handler<'files.allowHost'> = ({ host }, { services: { kv, clock } }) => ({
  host: allowNetHost(kv, host, clock.now()),
});
