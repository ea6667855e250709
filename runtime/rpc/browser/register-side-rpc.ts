import { sideMethods } from '../../../common/methods/side.ts';
import { registrar } from '../registrar.ts';
import { openSideTab, useSharedSideTab, useSideTab } from './side.ts';
import type { SharedSideMethod } from './side-here.ts';

const look = { agent: 'open', secure: true } as const;
const use = { agent: 'web', secure: true } as const;
/** Agents have tools of their own, which ask before they send or pay. */
const personally = { agent: 'person', secure: true } as const;

function shared<Name extends SharedSideMethod>(name: Name) {
  return { run: useSideTab(name), forPerson: useSharedSideTab(name) };
}

export const registerSideRpc = registrar(sideMethods, {
  'side.pull': { ...look, ...shared('side.pull') },
  'side.pullPart': { ...look, ...shared('side.pullPart') },
  'side.input': { ...personally, ...shared('side.input') },
  'side.nav': { ...use, ...shared('side.nav') },
  'side.open': { ...use, run: openSideTab },
});
