import type { CompanyStart, CompanyView } from '../../../common/records/company.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { confirmDialog } from '../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../controls/notices/toasts.ts';
import { withoutText } from '../data/files/photos-and-files.ts';
import { settingsValue } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { pickFolder } from '../settings/about/folder-choice.ts';
import { openPcPath } from '../settings/about/open-pc-path.ts';
import { companyList, companyMadeToJoin, reloadCompanies } from './company-list.ts';
import { leaveText, nameAmongCompanies } from './company-texts.ts';

const exportedMs = 12 * secondMs;

export async function exportCompany(company: CompanyView): Promise<void> {
  const { id } = company;
  const dir = await pickFolder('backup');
  if (!dir) return;
  const done = await runOrNotify(() => rpc.call('companies.export', { id, dir }), 'Could not export the company');
  if (!done) return;
  const { path, leftOut, lacks, secrets, secretsLeft } = done;
  const lacking = lacks ? `${withoutText(lacks)}, and ` : '';
  const body = `${path} – ${lacking}without the agents’ files in ${leftOut}. secrets.csv holds ${countOf(secrets, 'secret')} readable: keep the folder private.`;
  // Whoever deletes the company next would lose them.
  const without = secretsLeft
    ? ` Not in it: ${countOf(secretsLeft, 'entry', 'entries')} of Secrets (groups of free fields, or values that this PC cannot read)`
    : '';
  const show = { label: 'Show', run: () => openPcPath(path) };
  showToast(
    { title: `${nameAmongCompanies(company, companyList.peek())} exported`, body: body + without, action: show },
    exportedMs,
  );
}

/** A backup or an export becomes a company of its own, whose window opens. */
export async function importCompany(): Promise<void> {
  const path = await pickFolder('import');
  if (!path) return;
  const done = await runOrNotify(() => rpc.call('companies.import', { path }), 'Could not import the company');
  if (done) showToast({ title: 'Company imported', body: 'It opens in a window of its own' });
  // One that did not open is there all the same.
  await reloadCompanies();
}

/** The only company on a PC stays there with what is the person's own, and has no more to do with the firm. */
export async function leaveFirm(): Promise<void> {
  const body =
    'The firm keeps its chats and tasks, and hears nothing more from this PC. What is yours alone stays here.';
  if (!(await confirmDialog({ title: 'Leave the firm?', body, confirmLabel: 'Leave', danger: true }))) return;
  await runOrNotify(() => rpc.call('devices.leave'), 'Could not leave');
}

export async function leaveCompany(company: CompanyView): Promise<void> {
  if (companyList.peek().length < 2) return leaveFirm();
  const title = `Leave ${nameAmongCompanies(company, companyList.peek())}?`;
  if (!(await confirmDialog({ title, body: leaveText(company), confirmLabel: 'Leave', danger: true }))) return;
  if (await runOrNotify(() => removeCompany(company))) await reloadCompanies();
}

export function removeCompany({ id }: CompanyView) {
  return rpc.call('companies.remove', { id });
}

export async function openCompany(id: string | null): Promise<void> {
  await runOrNotify(() => rpc.call('companies.open', { id }), 'Could not open the company');
}

/** This PC joins a company again where it has it already. A window that was made to join it anew is done with that. */
export async function openLeftCompany(id: string | null): Promise<void> {
  const opened = await runOrNotify(() => rpc.call('companies.open', { id }), 'Could not open the company');
  const here = opened && (await companyMadeToJoin());
  if (here && settingsValue.value?.onboarding.step === 'tour') await runOrNotify(() => removeCompany(here));
}

export async function addCompany(start: CompanyStart): Promise<void> {
  await runOrNotify(() => rpc.call('companies.open', { create: true, start }), 'Could not add a company');
}
