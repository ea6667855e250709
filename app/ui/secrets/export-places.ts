import { errorText } from '../../../common/errors.ts';
import { writeClipboard } from '../controls/clipboard.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import type { FootLine } from './secret-band-foot.tsx';

const exportPlaces = {
  'Chrome, Brave, Opera, Vivaldi': 'chrome://password-manager/settings › Export passwords',
  Edge: 'edge://wallet/passwords › Settings › Export passwords',
  Firefox: 'about:logins › ⋯ › Export passwords',
  Safari: 'File › Export › Passwords',
  'Password managers':
    'Bitwarden, 1Password, KeePass, LastPass, Dashlane, Proton Pass, NordPass: export as CSV (Bitwarden also JSON)',
};

/** A page may not open a browser's own addresses, so they are copied. */
export function exportPlacesMenu(say: (line: FootLine) => void): MenuSection[] {
  async function copy(address: string): Promise<void> {
    try {
      await writeClipboard(address);
      say({ text: `Copied ${address} – open it in that browser`, tone: 'ok' });
    } catch (error) {
      say({ text: errorText(error), tone: 'error' });
    }
  }
  const items = Object.entries(exportPlaces).map(([label, description]) => {
    const address = /^[a-z]+:\S+/.exec(description)?.[0];
    return { label, description, hint: address && 'Copy', onSelect: () => address && copy(address) };
  });
  return [{ title: 'Where to export passwords', items }];
}
