import { pointerMethods } from '../../../common/methods/pointers.ts';
import { registrar } from '../registrar.ts';
import { listPointers, pointHere } from './pointers.ts';

export const registerPointersRpc = registrar(pointerMethods, {
  'pointers.point': { agent: 'open', secure: true, run: pointHere, forColleague: pointHere },
  'pointers.list': { agent: 'open', secure: true, run: listPointers, forColleague: listPointers },
});
