import type { CompanyView } from '../../../common/records/company.ts';
import { type MenuSection, sectionOf } from '../controls/menus/menu-sections.ts';
import { goTo } from '../foundation/routes/router.ts';
import { canPickFolder } from '../settings/about/folder-choice.ts';
import { addCompany, exportCompany, leaveCompany, openCompany } from './change-company.ts';
import { companyList } from './company-list.ts';
import { keeperOf } from './company-texts.ts';

export const isOnlyCompany = (): boolean => companyList.value.length < 2;

/** Only a running company can read its own secrets. */
export const canExport = ({ current, running }: CompanyView): boolean => current || running !== false;

export function companyMenu(company: CompanyView, onDelete: () => void): MenuSection[] {
  const { id, current } = company;
  return [
    sectionOf([
      !current && {
        label: 'Open',
        description: 'In a window of its own',
        icon: 'app-window',
        onSelect: () => openCompany(id),
      },
      ...(current ? ownPages : []),
      canPickFolder && {
        label: 'Export…',
        description: 'A copy to open in Tamsel elsewhere',
        icon: 'download-simple',
        disabled: !canExport(company),
        onSelect: () => exportCompany(company),
      },
    ]),
    sectionOf([
      {
        ...removal(company),
        icon: 'trash',
        danger: true,
        disabled: isOnlyCompany() && keeperOf(company) !== 'firm',
        onSelect: () => (keeperOf(company) ? leaveCompany(company) : onDelete()),
      },
    ]),
  ];
}

const ownPages = [
  pageItem('general', 'user', 'Profile', 'Your name, photo and the company name'),
  pageItem('devices', 'monitor', 'Devices', 'This PC, linked PCs and phones'),
  pageItem('models', 'cpu', 'Models & sign-ins', 'The plans and keys the agents use'),
];

function pageItem(page: string, icon: 'user' | 'monitor' | 'cpu', label: string, description: string) {
  return { label, description, icon, onSelect: () => goTo.settings(page) };
}

function removal(company: CompanyView): { label: string; description: string } {
  const keeper = keeperOf(company);
  const label = keeper ? 'Leave' : 'Delete';
  if (keeper === 'firm') return { label, description: 'This PC leaves, the firm keeps it' };
  if (isOnlyCompany()) return { label, description: 'The only company on this PC' };
  if (keeper === 'pcs') return { label, description: 'This PC leaves, your linked PCs keep it' };
  return { label, description: 'From this PC, to the recycle bin' };
}

export function addCompanyMenu(): MenuSection[] {
  return [
    sectionOf([
      {
        label: 'Start a new company',
        description: 'With agents, chats and files of its own',
        icon: 'plus',
        onSelect: () => addCompany('new'),
      },
      {
        label: 'Join an existing company',
        description: 'With its Company ID, or as one of your devices',
        icon: 'users-three',
        onSelect: () => addCompany('join'),
      },
    ]),
  ];
}
