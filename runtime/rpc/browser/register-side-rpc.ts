import { sideMethods } from '../../../common/methods/side.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

const look = (name: string) => ({ agent: 'open' as const, secure: true, run: () => refuseNotBuilt(name) });
const use = (name: string) => ({ agent: 'web' as const, secure: true, run: () => refuseNotBuilt(name) });

export const registerSideRpc = registrar(sideMethods, {
  'side.pull': look('side.pull'),
  'side.pullPart': look('side.pullPart'),
  'side.input': use('side.input'),
  'side.nav': use('side.nav'),
  'side.open': use('side.open'),
});
