import './mail-servers-dialog.css';
import { useState } from 'preact/hooks';
import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { TextField } from '../../controls/fields/text-field.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogForm } from '../../controls/layers/dialog-form.tsx';
import { changeMailbox, type ServerFields, serversOf } from './add/mailbox.ts';

interface InputsProps {
  fields: ServerFields;
  onChange(fields: ServerFields): void;
}

export function ServerInputs({ fields, onChange }: InputsProps) {
  const field = (key: keyof ServerFields) => ({
    value: fields[key],
    onChange: (text: string) => onChange({ ...fields, [key]: text }),
  });
  return (
    <>
      <div class="mail-server">
        <TextField label="IMAP server (optional)" placeholder="found from the address" {...field('imapHost')} />
        <TextField label="Port" aria-label="IMAP port" inputMode="numeric" placeholder="993" {...field('imapPort')} />
      </div>
      <div class="mail-server">
        <TextField label="SMTP server (optional)" placeholder="found from the address" {...field('smtpHost')} />
        <TextField label="Port" aria-label="SMTP port" inputMode="numeric" placeholder="465" {...field('smtpPort')} />
      </div>
    </>
  );
}

export function MailServersDialog({ app, onClose }: { app: ConnectedApp | undefined; onClose(): void }) {
  return (
    <Dialog open={app !== undefined} width={520} title={app && `Mail servers of ${app.name}`} onClose={onClose}>
      {app && <MailServersForm app={app} onClose={onClose} />}
    </Dialog>
  );
}

function MailServersForm({ app, onClose }: { app: ConnectedApp; onClose(): void }) {
  const { data, error } = useLoad(() => serversOf(app), []);
  const [typed, setTyped] = useState<ServerFields>();
  const fields = typed ?? data;
  return (
    <DialogForm
      note={error}
      confirmLabel="Connect"
      disabled={!typed}
      onConfirm={async () => typed && changeMailbox.servers(app, typed)}
      onClose={onClose}
    >
      {fields && <ServerInputs fields={fields} onChange={setTyped} />}
    </DialogForm>
  );
}
