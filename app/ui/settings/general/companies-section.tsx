import { useLayoutEffect, useState } from 'preact/hooks';
import type { CompanyView } from '../../../../common/records/company.ts';
import { exportCompany, importCompany, leaveCompany, leaveFirm } from '../../companies/change-company.ts';
import { canListCompanies, companyList, reloadCompanies } from '../../companies/company-list.ts';
import { canExport, isOnlyCompany } from '../../companies/company-menus.ts';
import { aboutCompany, keeperOf, nameAmongCompanies } from '../../companies/company-texts.ts';
import { DeleteCompanyDialog } from '../../companies/delete-company-dialog.tsx';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { listen } from '../../controls/listen.ts';
import { companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { workState } from '../../data/work-state.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { canPickFolder } from '../about/folder-choice.ts';

export function CompaniesSection() {
  const [deleted, setDeleted] = useState<CompanyView>();
  const [busy, run] = useBusyAction();
  const isListed = canListCompanies();
  useLayoutEffect(() => {
    void reloadCompanies();
    // Another company's window may have made or removed one.
    return listen(window, 'focus', reloadCompanies);
  }, [isListed]);

  if (session.value?.kind === 'person') return null;
  if (!isPcWindow) {
    return (
      <SettingsGroup title="Companies">
        <SettingsRow label="Companies are managed on the PC" />
        {canCall('devices.leave') && <FirmRow />}
      </SettingsGroup>
    );
  }
  if (!isListed || companyList.value.length === 0) return null;
  const importButton = canPickFolder && (
    <Button busy={busy} onClick={() => run(importCompany)}>
      Import…
    </Button>
  );
  return (
    <SettingsGroup title="Companies" actions={importButton}>
      {companyList.value.map((company) => (
        <CompanyRow key={company.folder} company={company} onDelete={() => setDeleted(company)} />
      ))}
      <DeleteCompanyDialog company={deleted} onClose={() => setDeleted(undefined)} />
    </SettingsGroup>
  );
}

/** On a member's PC, in a browser that lists no companies. */
function FirmRow() {
  const [busy, run] = useBusyAction();
  const hasFirm = companyPcs(deviceList.use()).some(({ ofFirm }) => ofFirm);
  if (!hasFirm || workState.value?.left) return null;
  return (
    <SettingsRow label="The firm you work for">
      <Button danger busy={busy} onClick={() => run(leaveFirm)}>
        Leave
      </Button>
    </SettingsRow>
  );
}

function CompanyRow({ company, onDelete }: { company: CompanyView; onDelete(): void }) {
  const [busy, run] = useBusyAction();
  const isOnly = isOnlyCompany();
  const isLeft = keeperOf(company) !== undefined;
  return (
    <SettingsRow
      label={nameAmongCompanies(company, companyList.value)}
      hint={`${aboutCompany(company)}${isOnly ? pcText(' · the only company on this PC') : ''}`}
    >
      {canPickFolder && (
        <Button busy={busy} disabled={!canExport(company)} onClick={() => run(() => exportCompany(company))}>
          Export company…
        </Button>
      )}
      <Button
        danger
        disabled={isOnly && keeperOf(company) !== 'firm'}
        onClick={() => (isLeft ? leaveCompany(company) : onDelete())}
      >
        {isLeft ? 'Leave' : 'Delete'}
      </Button>
    </SettingsRow>
  );
}
