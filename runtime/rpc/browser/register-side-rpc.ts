import { sideMethods } from '../../../common/methods/side.ts';
import { registrar } from '../registrar.ts';
import { openSideTab, useSideTab } from './side.ts';
import type { SharedSideMethod } from './side-here.ts';

/** The person signs in and answers pages' questions in their own window too. Agents have tools of their own. */
const personally = { agent: 'person', secure: true, lasts: false } as const;

function shared<Name extends SharedSideMethod>(name: Name) {
  return { run: useSideTab(name), forColleague: useSideTab(name) };
}

export const registerSideRpc = registrar(sideMethods, {
  'side.pull': { ...personally, ...shared('side.pull') },
  'side.pullPart': { ...personally, ...shared('side.pullPart') },
  'side.input': { ...personally, ...shared('side.input') },
  'side.nav': { ...personally, ...shared('side.nav') },
  'side.open': { agent: 'web', secure: true, run: openSideTab },
});
