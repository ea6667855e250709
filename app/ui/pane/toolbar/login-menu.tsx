import type { FillChoice } from '../../../../common/records/secret.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import type { MenuItem } from '../../controls/menus/menu-sections.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import { tellBrowser, type WebsiteHere } from '../websites/websites-here.ts';

/** The logins that can be typed into the website, those for its site first. */
export function LoginMenu({ tab, ...menu }: { tab: WebsiteHere; anchor: HTMLElement; onClose(): void }) {
  // What follows the site may be longer than the runtime takes.
  const url = `${new URL(tabAddress(tab)).origin}/`;
  const { data: logins, error } = useLoad(() => rpc.call('secrets.fillChoices', { url }), [url]);
  if (!logins && !error) return null;

  const item = ({ id, label, site }: FillChoice): MenuItem => ({
    label,
    description: site === label ? undefined : site,
    onSelect: () => tellBrowser({ action: 'fill', id: tab.tab, login: id }, 'The login was not filled'),
  });
  const nothing = { label: error ?? 'No logins in the catalog yet', disabled: true, onSelect: () => {} };
  const suggested = logins?.filter((login) => login.suggested) ?? [];
  const others = logins?.filter((login) => !login.suggested) ?? [];
  const sections = [
    { items: suggested.map(item) },
    { title: suggested.length > 0 ? 'All logins' : undefined, items: others.map(item) },
    { items: logins?.length ? [] : [nothing] },
  ];
  return <Menu open {...menu} label="Fill login" placement="bottom-end" sections={sections} />;
}
