import { companiesApart } from '../../../common/org/companies-apart.ts';
import { isPlaceholderName } from '../../../common/org/placeholder-name.ts';
import type { CompanyView } from '../../../common/records/company.ts';

const closedTexts = {
  removed: 'This PC was removed',
  replaced: 'Closed copy from before this PC joined again',
};

export function companyName({ label, unnamed }: Pick<CompanyView, 'label' | 'unnamed'>): string {
  return unnamed || isPlaceholderName(label) ? 'Unnamed company' : label;
}

/** What to call it beside the others that are shown. */
export function nameAmongCompanies(
  company: CompanyView,
  shown: readonly CompanyView[],
  nameOf?: (company: CompanyView) => string,
): string {
  return companiesApart(shown, nameOf)[shown.findIndex(({ id }) => id === company.id)] ?? company.label;
}

export function aboutCompany({ role, title, current, running, closed }: CompanyView): string {
  const state = current ? 'Open in this window' : running ? 'Running' : 'Not running';
  return [role === 'employee' && title, closed && closedTexts[closed], state].filter(Boolean).join(' · ');
}

/** Who still has the whole company when this PC leaves it. Nobody: then it can only be deleted. */
export function keeperOf({ role, linkedPcs = [] }: CompanyView): 'firm' | 'pcs' | undefined {
  if (role === 'employee') return 'firm';
  return linkedPcs.some(({ isColleagues }) => !isColleagues) ? 'pcs' : undefined;
}

const folderNote = 'What is stored only on this PC goes with it.';
const linksNote = 'Phones and browsers that reach the company through this PC lose it.';

export function leaveText(company: CompanyView): string {
  const keeper = keeperOf(company) === 'firm' ? 'The firm keeps the company.' : 'Your linked PCs keep the company.';
  const folder = 'Its folder on this PC goes to the recycle bin';
  if (company.running === false)
    return `${folder} once its other PCs have heard that this one leaves: Tamsel starts it for that. ${keeper} ${folderNote}`;
  return `${folder}, and the PCs it is linked with drop this one. ${keeper} ${folderNote} ${linksNote}`;
}

export function deleteText({ id, linkedPcs = [] }: CompanyView): string {
  const workspace = id === null ? '; its workspace folder in your user folder stays' : '';
  const goes = `Its agents, chats, tasks, files and settings on this PC go to the recycle bin${workspace}.`;
  const colleagues = linkedPcs.length > 0 ? ' Your colleagues’ PCs have only what was shared with them.' : '';
  return `${goes}${colleagues} Export it first to open it again in Tamsel elsewhere. ${folderNote} ${linksNote}`;
}

export function isNameOf({ label }: CompanyView, typed: string): boolean {
  return typed.trim().toLowerCase() === label.trim().toLowerCase();
}
