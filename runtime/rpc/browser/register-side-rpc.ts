import { sideMethods } from '../../../common/methods/side.ts';
import { registrar } from '../registrar.ts';
import { openSideTab, useSharedSideTab, useSideTab } from './side.ts';
import type { SharedSideMethod } from './side-here.ts';

const use = { agent: 'web', secure: true } as const;
/** The person signs in in their own window too, and no hand-back ends that. Agents have tools of their own. */
const personally = { agent: 'person', secure: true } as const;

function shared<Name extends SharedSideMethod>(name: Name) {
  return { run: useSideTab(name), forPerson: useSharedSideTab(name) };
}

export const registerSideRpc = registrar(sideMethods, {
  'side.pull': { ...personally, ...shared('side.pull') },
  'side.pullPart': { ...personally, ...shared('side.pullPart') },
  'side.input': { ...personally, ...shared('side.input') },
  'side.nav': { ...use, ...shared('side.nav') },
  'side.open': { ...use, run: openSideTab },
});
