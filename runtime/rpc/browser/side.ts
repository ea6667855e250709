import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { colleagueSideTabs } from '../../visibility/colleague-side-tabs.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';
import { openHere, readTab, type SharedSideMethod, sideHere } from './side-here.ts';
import { askOtherPc, viewerOf } from './viewer.ts';

interface TabOnPc {
  tab: string;
  device?: string;
}

/** On the PC whose window has the tab. */
export function useSideTab<Name extends SharedSideMethod>(name: Name): Handler<Name> {
  return (params, context) => {
    const { device, ...request }: TabOnPc = { ...(params as TabOnPc) };
    readTab(request.tab);
    if (device === undefined || context.services.pcs.isThisPc(device)) return sideHere[name](params, viewerOf(context));
    return askOtherPc(name, device, dropUndefined({ ...request }), context, 'this tab');
  };
}

/** For a colleague, while the tab is shared with them. */
export function useSharedSideTab<Name extends SharedSideMethod>(name: Name): Handler<Name> {
  const use = useSideTab(name);
  return async (params, context) => {
    const place = params as TabOnPc;
    checkShared(place, context);
    const answer = await use(params, context);
    // It may have been taken back while they waited for a picture.
    checkShared(place, context);
    return answer;
  };
}

export const openSideTab: Handler<'side.open'> = (params, context) => {
  const { url, device } = params;
  if (device === undefined || context.services.pcs.isThisPc(device)) return openHere(params, viewerOf(context));
  return askOtherPc('side.open', device, { url }, context, 'this tab');
};

function checkShared({ tab, device }: TabOnPc, context: RpcContext): void {
  const { db, sideTabs, paneShares, pcs } = context.services;
  const colleague = requireColleague(context);
  const pc = device ?? sideTabs.deviceId;
  const { spaces } = colleagueSideTabs(db, colleague.id, sideTabs.sharedSideTabs());
  const isShown = Object.values(spaces).some(({ tabs }) =>
    tabs.some((one) => one.panel === 'remote' && one.tab === tab && one.device === pc),
  );
  if (isShown || (pcs.isThisPc(pc) && paneShares.isSharedWith(readTab(tab), colleague.id))) return;
  throw new OstrelError('not_found', 'That tab is not shared with you.', { details: { tab } });
}
