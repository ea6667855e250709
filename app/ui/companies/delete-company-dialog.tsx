import { useId, useLayoutEffect, useState } from 'preact/hooks';
import type { CompanyView } from '../../../common/records/company.ts';
import { Button } from '../controls/button.tsx';
import { TextField } from '../controls/fields/text-field.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { Dialog } from '../controls/layers/dialog.tsx';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { canPickFolder } from '../settings/about/folder-choice.ts';
import { exportCompany, removeCompany } from './change-company.ts';
import { companyList, reloadCompanies } from './company-list.ts';
import { canExport } from './company-menus.ts';
import { deleteText, isNameOf, nameAmongCompanies } from './company-texts.ts';

interface DeleteProps {
  company: CompanyView;
  onClose(): void;
}

/** Asks twice: nobody else has this company. */
export function DeleteCompanyDialog({ company, onClose }: Omit<DeleteProps, 'company'> & { company?: CompanyView }) {
  const [isSure, setSure] = useState(false);
  function close(): void {
    setSure(false);
    onClose();
  }
  const name = company && nameAmongCompanies(company, companyList.value);
  return (
    <Dialog open={company !== undefined} onClose={close} title={`Delete ${name}?`} width={440}>
      {company && !isSure && <Consequences company={company} onClose={close} onContinue={() => setSure(true)} />}
      {company && isSure && <NameQuestion company={company} onClose={close} />}
    </Dialog>
  );
}

function Consequences({ company, onClose, onContinue }: DeleteProps & { onContinue(): void }) {
  const [busy, run] = useBusyAction();
  return (
    <>
      <p>{deleteText(company)}</p>
      <DialogActions>
        <Button large autofocus onClick={onClose}>
          Cancel
        </Button>
        {canPickFolder && (
          <Button large busy={busy} disabled={!canExport(company)} onClick={() => run(() => exportCompany(company))}>
            Export first…
          </Button>
        )}
        <Button large danger disabled={busy} onClick={onContinue}>
          Continue
        </Button>
      </DialogActions>
    </>
  );
}

function NameQuestion({ company, onClose }: DeleteProps) {
  const { label } = company;
  const formId = useId();
  const [typed, setTyped] = useState('');
  const [busy, run] = useBusyAction();
  const isRight = isNameOf(company, typed);
  // The dialog gives the focus only to what it opens with.
  useLayoutEffect(() => document.getElementById(formId)?.querySelector('input')?.focus(), []);

  async function remove(event: Event): Promise<void> {
    event.preventDefault();
    if (!isRight || !(await run(() => removeCompany(company)))) return;
    onClose();
    await reloadCompanies();
  }

  return (
    <form id={formId} class="stack" onSubmit={remove}>
      <p>Second question: type the company's name. Only the recycle bin brings {label} back.</p>
      <TextField label="Company name" placeholder={label} spellcheck={false} value={typed} onChange={setTyped} />
      <DialogActions>
        <Button large disabled={busy} onClick={onClose}>
          Cancel
        </Button>
        <Button large type="submit" form={formId} variant="danger-fill" busy={busy} disabled={!isRight}>
          Delete
        </Button>
      </DialogActions>
    </form>
  );
}
