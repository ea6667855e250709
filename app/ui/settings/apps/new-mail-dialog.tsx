import { useState } from 'preact/hooks';
import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { Field } from '../../controls/fields/field.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogForm } from '../../controls/layers/dialog-form.tsx';
import { Select } from '../../controls/select/select.tsx';
import { agentNames } from '../../data/namesakes.ts';
import { activeAgentList } from '../../data/organisation.ts';
import { changeMailbox } from './add/mailbox.ts';

const label = 'Who looks after new mail?';

/** An empty value stands for nobody. */
export function NewMailField({ value, onChange }: { value: string; onChange(agentId: string): void }) {
  const agents = [...agentNames(activeAgentList.value)].map(([value, label]) => ({ value, label }));
  const hint = value
    ? 'Each new mail wakes this agent, which uses its model. It reads the mail, and answers only after your yes.'
    : 'Agents look into the mailbox only when you ask them to.';
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <Select
          id={control.id}
          label={label}
          value={value}
          options={[{ value: '', label: 'Nobody but me' }, ...agents]}
          onChange={onChange}
        />
      )}
    </Field>
  );
}

export function NewMailDialog({ app, onClose }: { app: ConnectedApp | undefined; onClose(): void }) {
  return (
    <Dialog open={app !== undefined} width={520} title={app && `New mail in ${app.name}`} onClose={onClose}>
      {app && <NewMailForm app={app} onClose={onClose} />}
    </Dialog>
  );
}

function NewMailForm({ app, onClose }: { app: ConnectedApp; onClose(): void }) {
  const { newMailWakes: now = '' } = app;
  const [agentId, setAgentId] = useState(now);
  return (
    <DialogForm
      confirmLabel="Save"
      disabled={agentId === now}
      onConfirm={() => changeMailbox.agent(app, agentId)}
      onClose={onClose}
    >
      <NewMailField value={agentId} onChange={setAgentId} />
    </DialogForm>
  );
}
