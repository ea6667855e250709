import { dropUndefined } from '../../../common/columns.ts';
import { sideMethods } from '../../../common/methods/side.ts';
import { type Handler, registrar } from '../registrar.ts';
import { openHere, readTab, type SharedSideMethod, sideHere } from './side-here.ts';
import { askOtherPc, asViewer, viewerOf } from './viewer.ts';

const openSideTab: Handler<'side.open'> = (params, context) => {
  const { url, device } = params;
  if (device === undefined || context.services.pcs.isThisPc(device)) return openHere(params, context.services);
  return askOtherPc('side.open', { pc: device }, { url }, context, 'this tab');
};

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

interface SideTabOnPc {
  tab: string;
  device?: string;
}

/** On the PC whose window has the tab, for a colleague too while it is shared with them. */
function useSideTab<Name extends SharedSideMethod>(name: Name): Handler<Name> {
  return (params, context) => {
    const { device, ...request }: SideTabOnPc = { ...(params as SideTabOnPc) };
    const key = readTab(request.tab);
    if (device !== undefined && !context.services.pcs.isThisPc(device)) {
      return askOtherPc(name, { key, pc: device }, dropUndefined({ ...request }), context, 'this tab');
    }
    return asViewer(
      () => viewerOf(context, { key }),
      (viewer) => sideHere[name](params, viewer),
    );
  };
}
