import { useState } from 'preact/hooks';
import type { CatalogueApp } from '../../../../common/connectors/app-catalogue.ts';
import { Button } from '../../controls/button.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogForm } from '../../controls/layers/dialog-form.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { openOutside } from '../../foundation/platform.ts';
import { SecretField } from '../../secrets/secret-input.tsx';

/** An app that a token or a password may connect. */
export interface TokenTarget {
  name: string;
  hint?: CatalogueApp['tokenHint'];
  /** What it is called here; a token if it has no other name. */
  label?: string;
  connect(token: string): Promise<unknown>;
}

export function TokenDialog({ target, onClose }: { target: TokenTarget | undefined; onClose(): void }) {
  return (
    <Dialog open={target !== undefined} width={520} title={target && `Connect ${target.name}`} onClose={onClose}>
      {target && <TokenForm target={target} onClose={onClose} />}
    </Dialog>
  );
}

function TokenForm({
  target: { hint, label = hint?.label ?? 'Token', connect },
  onClose,
}: {
  target: TokenTarget;
  onClose(): void;
}) {
  const [token, setToken] = useState('');
  const allowed = canCall('secrets.save');
  return (
    <DialogForm
      note={
        allowed ? 'Goes into Secrets; the file holds only its handle' : 'Saving it requires Settings › Secrets access.'
      }
      confirmLabel="Connect"
      disabled={!token.trim() || !allowed}
      action={
        hint && (
          <Button large onClick={() => openOutside(hint.createUrl)}>
            Create one
          </Button>
        )
      }
      onConfirm={() => connect(token.trim())}
      onClose={onClose}
    >
      <SecretField label={label} autofocus value={token} onChange={setToken} />
    </DialogForm>
  );
}
