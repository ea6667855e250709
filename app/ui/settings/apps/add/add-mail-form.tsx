import { useState } from 'preact/hooks';
import { mailServiceNames } from '../../../../../common/connectors/mail-services.ts';
import { errorText } from '../../../../../common/errors.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { SecretField } from '../../../secrets/secret-input.tsx';
import { NewMailField } from '../new-mail-dialog.tsx';
import type { MailboxFields } from './mailbox.ts';
import { addMailbox, mailEntry } from './mailbox.ts';
import './add-mail-form.css';

const blank: MailboxFields = {
  address: '',
  password: '',
  imapHost: '',
  imapPort: '',
  smtpHost: '',
  smtpPort: '',
  agent: '',
};

const wantAppPassword = mailServiceNames(({ wantsAppPassword }) => wantsAppPassword);

export function AddMailForm({ onClose }: { onClose(): void }) {
  const [fields, setFields] = useState(blank);
  const problem = problemOf(fields);
  const field = (key: keyof MailboxFields) => ({
    value: fields[key],
    onChange: (text: string) => setFields({ ...fields, [key]: text }),
  });
  return (
    <DialogForm
      note={problem}
      confirmLabel="Connect"
      disabled={problem !== ''}
      onConfirm={() => addMailbox(mailEntry(fields), fields.password)}
      onClose={onClose}
    >
      <TextField label="Email address" type="email" autofocus placeholder="anna@example.com" {...field('address')} />
      <SecretField label={`Password (${listText(wantAppPassword)} need an app password)`} {...field('password')} />
      <NewMailField value={fields.agent} onChange={(agent) => setFields({ ...fields, agent })} />
      <div class="mail-server">
        <TextField label="IMAP server (optional)" placeholder="found from the address" {...field('imapHost')} />
        <TextField label="Port" aria-label="IMAP port" inputMode="numeric" placeholder="993" {...field('imapPort')} />
      </div>
      <div class="mail-server">
        <TextField label="SMTP server (optional)" placeholder="found from the address" {...field('smtpHost')} />
        <TextField label="Port" aria-label="SMTP port" inputMode="numeric" placeholder="465" {...field('smtpPort')} />
      </div>
    </DialogForm>
  );
}

function problemOf(fields: MailboxFields): string {
  try {
    mailEntry(fields);
    return '';
  } catch (error) {
    return errorText(error);
  }
}
