import { useEffect, useRef, useState } from 'preact/hooks';
import type { CompanyView } from '../../../../common/records/company.ts';
import { canListCompanies, companyList, reloadCompanies } from '../../companies/company-list.ts';
import { addCompanyMenu, companyMenu } from '../../companies/company-menus.ts';
import { aboutCompany, companyName, nameAmongCompanies } from '../../companies/company-texts.ts';
import { DeleteCompanyDialog } from '../../companies/delete-company-dialog.tsx';
import { OwnAvatar } from '../../controls/avatars/agent-avatar.tsx';
import type { Placement } from '../../controls/layers/place-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { MenuHead } from '../../controls/menus/menu-head.tsx';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { personIdentity } from '../../data/organisation.ts';
import { settingsValue } from '../../data/settings.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { paletteOpen, shortcutsOpen } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { comboLabel } from '../../foundation/shortcuts.ts';
import { showsShortcuts } from '../shortcuts/app-shortcuts.ts';
import { UsageMeter } from '../usage-meter.tsx';
import { isOffered } from '../views/areas.ts';
import { workSwitch } from '../work-switch.ts';
import { phoneProfile } from './phone-profile.ts';

interface ProfileMenuProps {
  open: boolean;
  anchor: HTMLElement | null;
  placement: Placement;
  onClose(): void;
}

const ownName = () => personIdentity().name || 'Profile';

/** The person, their companies and what belongs to the whole app. An item may lead to a menu in this one's place. */
export function ProfileMenu({ open, anchor, placement, onClose }: ProfileMenuProps) {
  const [further, setFurther] = useState<CompanyView | 'add'>();
  const [deleted, setDeleted] = useState<CompanyView>();
  const lastAnchor = useRef(anchor);
  lastAnchor.current = anchor ?? lastAnchor.current;
  const isListed = canListCompanies();
  useEffect(() => void reloadCompanies(), [open, isListed]);

  const phone = phoneProfile.value;
  const place = { anchor: lastAnchor.current, placement };
  const followUp = { ...place, open: true, onClose: () => setFurther(undefined) };
  return (
    <>
      <Menu
        {...place}
        open={open}
        onClose={onClose}
        label="Profile"
        width={256}
        header={phone && <MenuHead lead={<OwnAvatar size={40} />} title={ownName()} text={phone.status} />}
        sections={[
          ...(phone ? [phone.companies] : [headSection(() => setFurther('add')), companiesSection(setFurther)]),
          ...generalSections(),
        ]}
        footer={compactLayout.value && <UsageMeter />}
      />
      {further === 'add' && <Menu {...followUp} label="Add a company" width={280} sections={addCompanyMenu()} />}
      {further && further !== 'add' && (
        <Menu
          {...followUp}
          label={nameInMenu(further)}
          width={256}
          header={<MenuHead title={nameInMenu(further)} text={aboutCompany(further)} />}
          sections={companyMenu(further, () => setDeleted(further))}
        />
      )}
      <DeleteCompanyDialog company={deleted} onClose={() => setDeleted(undefined)} />
    </>
  );
}

function headSection(onAdd: () => void): MenuSection {
  const current = companyList.value.find((company) => company.current);
  const description = current ? nameInMenu(current) : settingsValue.value?.profile.company;
  const more = { label: 'Add a company', icon: 'plus', onSelect: onAdd } as const;
  const head = {
    label: ownName(),
    description,
    disabled: !isOffered('settings'),
    onSelect: () => goTo.settings(),
    more: current && more,
  };
  return { items: [head] };
}

/** One that this PC has joined again elsewhere is found in the settings, until it is taken off this PC. */
function inMenu(): CompanyView[] {
  return companyList.value.filter(({ closed, current }) => current || closed !== 'replaced');
}

function nameInMenu(company: CompanyView): string {
  return nameAmongCompanies(company, inMenu(), companyName);
}

function companiesSection(onOpen: (company: CompanyView) => void): MenuSection {
  const items = inMenu().map((company) => ({
    label: nameInMenu(company),
    description: aboutCompany(company),
    onSelect: () => onOpen(company),
  }));
  return { title: 'Companies', items };
}

/** What the profile menu holds wherever the page runs. */
function generalSections(): MenuSection[] {
  const keys = (combo: string) => (showsShortcuts() ? comboLabel(combo) : undefined);
  const work = workSwitch();
  return [
    sectionOf([
      isOffered('settings') && {
        label: 'Settings',
        icon: 'gear-six',
        hint: keys('mod+,'),
        onSelect: () => goTo.settings(),
      },
      {
        label: 'Search',
        icon: 'magnifying-glass',
        hint: keys('mod+k'),
        onSelect: () => (paletteOpen.value = true),
      },
      showsShortcuts() && {
        label: 'Keyboard shortcuts',
        icon: 'command',
        onSelect: () => (shortcutsOpen.value = true),
      },
    ]),
    sectionOf([work && { label: work.label, icon: work.icon, onSelect: work.run }]),
  ];
}
