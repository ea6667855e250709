import { OstrelError } from '../../../common/errors.ts';
import { computerMethods } from '../../../common/methods/computer.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

const notHere = (): never => {
  throw new OstrelError('unavailable', 'Computer use is not available in this runtime.');
};

export const registerComputerRpc = registrar(computerMethods, {
  'computer.preview': { agent: 'computer', secure: true, run: () => refuseNotBuilt('computer.preview') },
  'computer.activity': { agent: 'open', run: notHere },
  'computer.stop': { agent: 'open', run: notHere },
  'computer.resume': { agent: 'person', run: notHere },
});
