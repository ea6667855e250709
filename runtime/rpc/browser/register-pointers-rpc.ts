import { pointerMethods } from '../../../common/methods/pointers.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

export const registerPointersRpc = registrar(pointerMethods, {
  'pointers.point': { agent: 'open', secure: true, run: () => refuseNotBuilt('pointers.point') },
  'pointers.list': { agent: 'open', secure: true, run: () => refuseNotBuilt('pointers.list') },
});
