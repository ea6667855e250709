import { shownPcName } from '../../../common/records/system-info.ts';
import { Avatar } from '../controls/avatars/avatar.tsx';
import type { MenuItem, MenuSection } from '../controls/menus/menu-sections.ts';
import { systemInfo } from '../data/load/store-state.ts';
import { settingsValue } from '../data/settings.ts';
import { addCompany, type PhoneCompany, phoneCompanies, phoneStatus, switchCompany } from './host-facts.ts';

export function companySection(): MenuSection {
  const companies = phoneCompanies.value.map(
    ({ id, name, current, avatar, pc }): MenuItem => ({
      label: name,
      description: pc,
      lead: avatar ? (
        <img src={avatar} alt="" width={24} height={24} style={{ borderRadius: '50%' }} />
      ) : (
        <span aria-hidden="true">
          <Avatar name={name} size={24} />
        </span>
      ),
      checked: current,
      onSelect: () => current || switchCompany(id),
    }),
  );
  return { items: [...companies, { label: 'Add a company', icon: 'plus', onSelect: addCompany }] };
}

/** The name of the PC that the phone links to. */
export function phonePcName(): string | undefined {
  const name = phoneStatus.value?.pc ?? currentCompany()?.pc;
  return name ? name.slice(0, 40) : shownPcName(systemInfo.value);
}

/** How the phone stands with this company. */
export function statusLine(): string {
  const { connected, online, total, pc } = phoneStatus.value ?? {};
  if (!connected) return 'Connecting…';
  const company = currentCompany()?.name ?? settingsValue.value?.profile.company;
  const pcs = total === 1 && online === 1 ? '1 PC online' : total && `${online} of ${total} PCs online`;
  return [company, pcs || pc].filter(Boolean).join(' · ');
}

function currentCompany(): PhoneCompany | undefined {
  return phoneCompanies.value.find(({ current }) => current);
}
