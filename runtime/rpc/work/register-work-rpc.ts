import { workMethods } from '../../../common/methods/work.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

const run = () => refuseNotBuilt('the stop of all agent work');

export const registerWorkRpc = registrar(workMethods, {
  'work.state': { agent: 'open', run },
  'work.stop': { agent: 'open', run },
  'work.resume': { agent: 'setup', run },
});
