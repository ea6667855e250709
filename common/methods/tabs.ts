import { is } from '../fields/is.ts';
import type { KeptWebsite, SideTabs, TabPosition, WorkspaceLayout } from '../records/side-tabs.ts';
import { maxAddressLength } from '../web-address.ts';
import { reading, repeatable } from './method.ts';

export const maxTabIdLength = 700;
export const maxClosedTabs = 200;

const website = { id: is.text(90), url: is.text(maxAddressLength, { allowEmpty: true }) };

export const tabMethods = {
  'tabs.get': reading<SideTabs>().takes("The tabs of the side pane, and of each chat's and agent's area."),
  'tabs.set': repeatable().takesOnly('Replaces the tabs of the given spaces, and drops the closed web tabs.', {
    spaces: is.object<WorkspaceLayout>(),
    closed: is.texts(maxClosedTabs, maxTabIdLength).bounded().maybe(),
    known: is
      .object<Record<string, string[]>>()
      .maybe()
      .about('Of each space, the ids that were there before the change: what others opened or closed since stays so.'),
  }),
  'tabs.websites': repeatable<{ websites: KeptWebsite[] }>().takes(
    'Takes in what became of the websites in the window of this PC, and gives those that are open.',
    {
      opened: is.list(is.record({ ...website, space: is.text(140), by: is.object().maybe() })),
      moved: is.list(is.record(website)),
      closed: is.texts(),
      front: is.texts(),
    },
  ),
  'tabs.position': repeatable().takes('Reports how far a tab is read or played.', {
    tab: is.anything<string>(),
    fraction: is.anything<number>(),
    line: is.anything<number>(),
    time: is.anything<number>(),
    from: is.anything<string>(),
  }),
  'tabs.positions': reading<TabPosition[]>().takes('The latest position of each tab, oldest first.'),
};
