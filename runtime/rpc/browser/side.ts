import { dropUndefined } from '../../../common/columns.ts';
import type { Handler } from '../registrar.ts';
import { openHere, readTab, type SharedSideMethod, sideHere } from './side-here.ts';
import { askOtherPc, asViewer, viewerOf } from './viewer.ts';

interface SideTabOnPc {
  tab: string;
  device?: string;
}

/** On the PC whose window has the tab, for a colleague too while it is shared with them. */
export function useSideTab<Name extends SharedSideMethod>(name: Name): Handler<Name> {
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

export const openSideTab: Handler<'side.open'> = (params, context) => {
  const { url, device } = params;
  if (device === undefined || context.services.pcs.isThisPc(device)) return openHere(params, context.services);
  return askOtherPc('side.open', { pc: device }, { url }, context, 'this tab');
};
