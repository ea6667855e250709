import { useState } from 'preact/hooks';
import type { CatalogueApp } from '../../../../common/connectors/app-catalogue.ts';
import { Button } from '../../controls/button.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogForm } from '../../controls/layers/dialog-form.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { openOutside } from '../../foundation/platform.ts';
import { SecretField } from '../../secrets/secret-input.tsx';

/** An app that a token may connect. */
export interface TokenTarget {
  name: string;
  hint?: CatalogueApp['tokenHint'];
  connect(token: string): Promise<unknown>;
}

export function TokenDialog({ target, onClose }: { target: TokenTarget | undefined; onClose(): void }) {
  return (
    <Dialog open={target !== undefined} width={520} title={target && `Connect ${target.name}`} onClose={onClose}>
      {target && <TokenForm target={target} onClose={onClose} />}
    </Dialog>
  );
}

function TokenForm({ target: { hint, connect }, onClose }: { target: TokenTarget; onClose(): void }) {
  const [token, setToken] = useState('');
  const allowed = canCall('secrets.save');
  return (
    <DialogForm
      note={
        allowed
          ? 'Goes into Secrets; the file holds only its handle'
          : 'Saving a token requires Settings › Secrets access.'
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
      <SecretField label={hint?.label ?? 'Token'} autofocus value={token} onChange={setToken} />
    </DialogForm>
  );
}
