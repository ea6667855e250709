import { splitMethods } from '../../../common/methods/splits.ts';
import { registrar } from '../registrar.ts';
import { getSplit, listSplits, stopSplit } from './splits.ts';

export const registerSplitsRpc = registrar(splitMethods, {
  'splits.list': { agent: 'open', run: listSplits },
  'splits.get': { agent: 'open', run: getSplit },
  'splits.stop': { agent: 'person-secure', run: stopSplit },
});
