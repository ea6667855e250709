import { is } from '../fields/is.ts';
import type { SideTabs, TabPosition, WorkspaceLayout } from '../records/side-tabs.ts';
import { method } from './method.ts';

export const maxTabIdLength = 700;
export const maxClosedTabs = 200;

export const tabMethods = {
  'tabs.get': method<SideTabs>().takes("The tabs of the side pane, and of each chat's and agent's area."),
  'tabs.set': method().takesOnly('Replaces the tabs of the given spaces, and drops the closed web tabs.', {
    spaces: is.object<WorkspaceLayout>(),
    closed: is.texts(maxClosedTabs, maxTabIdLength).bounded().maybe(),
  }),
  'tabs.position': method().takes('Reports how far a tab is read or played.', {
    tab: is.anything<string>(),
    fraction: is.anything<number>(),
    line: is.anything<number>(),
    time: is.anything<number>(),
    from: is.anything<string>(),
  }),
  'tabs.positions': method<TabPosition[]>().takes('The latest position of each tab, oldest first.'),
};
